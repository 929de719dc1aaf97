/** Changes the size of what scrolls in the frame, and leaves in its middle what is there now. */
export const keepCentre = (frame: HTMLElement, change: () => void): void => {
  const across = (frame.scrollLeft + frame.clientWidth / 2) / frame.scrollWidth
  const down = (frame.scrollTop + frame.clientHeight / 2) / frame.scrollHeight
  change()
  frame.scrollLeft = across * frame.scrollWidth - frame.clientWidth / 2
  frame.scrollTop = down * frame.scrollHeight - frame.clientHeight / 2
}
