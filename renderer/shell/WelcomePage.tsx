import { For } from "solid-js"
import { SlideOutline } from "../pages/shared/SlideOutline.tsx"
import type { VanteloTranslator } from "./localisation/VanteloTranslator.ts"

const slidesToCome = [1, 2, 3, 4, 6, 7]

/** What the sheet shows while there are no projects: a deck whose opening slide says what Vantelo does. */
export function WelcomePage(props: { readonly t: VanteloTranslator }) {
  return (
    <div class="welcome">
      <section class="welcome__slide">
        <h1>{props.t("shell.welcome.title")}</h1>
        <p>{props.t("shell.welcome.description")}</p>
        <footer>{props.t("shell.welcome.note")}</footer>
      </section>
      <div class="welcome__strip" aria-hidden="true">
        <For each={slidesToCome}>{(index) => <SlideOutline index={index} />}</For>
      </div>
    </div>
  )
}
