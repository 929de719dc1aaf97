/** A storyline has a shape before it has words: opening, evidence, decision. */
const shapes = [
  "M20 84h132M20 104h76",
  "M20 30h150M28 156v-48h44v48M98 156v-60h44v60M168 156v-74h44v74",
  "M20 30h128M20 62h210M20 88h118M20 114h64",
  "M20 30h140M20 128l52-4 52 4 52-22 52-6 64-18",
  "M20 30h150M20 58h86v98H20zM116 58h86v98h-86zM212 58h86v98h-86z",
  "M20 96h90M20 140h280",
  "M20 30h164M20 56h134v100H20zM166 56h134v100H166z",
  "M20 30h112M28 104h264",
]

/** A slide that doesn't exist yet: an empty 16:9 frame with the outline of its content. */
export function SlideOutline(props: { readonly index: number }) {
  return (
    <svg class="slide-outline" viewBox="0 0 320 180" fill="none" aria-hidden="true">
      <path pathLength="1" d={shapes[props.index % shapes.length]} />
    </svg>
  )
}
