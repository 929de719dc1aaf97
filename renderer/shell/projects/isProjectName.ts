// oxlint-disable-next-line no-control-regex -- names must hold none of these
const controls = /[\u0000-\u001f\u007f]/

/**
 * Whether a project may be called so. The contract's own check would make the first frame wait for a library of schemas;
 * a test holds the two together.
 */
export const isProjectName = (text: string): boolean => {
  const name = text.trim()
  return name.length > 0 && name.length <= 120 && !controls.test(name)
}
