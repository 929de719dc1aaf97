import { Splash } from "../session-ui/kit/Splash.tsx"

/** What the window shows until it knows which window it is. */
export function LoadingSplash() {
  return (
    <div class="splash">
      <Splash />
    </div>
  )
}
