import { createSignal, flush } from "solid-js"
import { fireEvent, screen } from "@solidjs/testing-library"
import { beforeEach, expect, it, vi } from "vitest"
import { button, enter, later, openPage, press, see, settled, t } from "../../testing/openPage.tsx"
import { CREATION_ROUTES, type ChosenTemplate, type CreationWorkflow } from "./creationRoutes.ts"
import { VanteloProjectCreate } from "./VanteloProjectCreate.tsx"

const template: ChosenTemplate = {
  source: "user",
  key: "user:northwind",
  runtimeVersion: "4.2.0",
  contentDigest: "a".repeat(64),
  name: "Northwind Blue",
  kind: "deck",
}

let api: ReturnType<typeof openPage>
const onCreated = vi.fn()
const [workflow, setWorkflow] = createSignal<CreationWorkflow>("quick-generate")

const open = (routes = CREATION_ROUTES, chosen?: ChosenTemplate) => {
  onCreated.mockClear()
  api = openPage((made) => {
    vi.spyOn(made.vanteloProjects, "create")
    return (
      <VanteloProjectCreate
        projects={made.vanteloProjects}
        routes={routes}
        language="en-GB"
        initialWorkflow={workflow()}
        initialTemplate={chosen}
        t={t}
        onCreated={onCreated}
        onCancel={() => {}}
      />
    )
  })
}
const choose = async (title: string) => {
  fireEvent.click(screen.getByRole("radio", { name: new RegExp(title) }))
  await settled()
}
const submit = () => button(/Write the brief|Add documents|Choose the deck|Creating/)
const name = (text: string) => enter(t("shell.create.name"), text)
const sent = () => vi.mocked(api.vanteloProjects.create).mock.lastCall?.[0]

beforeEach(() => {
  setWorkflow("quick-generate")
  flush()
})

it("asks only for a name where there is one way to start", async () => {
  open(CREATION_ROUTES.slice(0, 1))
  expect(screen.queryByRole("radio")).toBeNull()
  expect(document.activeElement).toBe(screen.getByLabelText(t("shell.create.name")))
  expect(submit().disabled).toBe(true)
  await name("   ")
  await see(t("shell.create.validation.name"))
  await name("  Q3\treview  ")
  fireEvent.submit(submit())
  fireEvent.submit(submit())
  await settled()
  expect(api.vanteloProjects.create).toHaveBeenCalledOnce()
  expect(sent()).toEqual({ name: "  Q3 review  ", workflowType: "quick-generate", language: "en-GB" })
  expect(onCreated.mock.lastCall![0]).toMatchObject({ project: { name: "Q3 review" }, workspace: "quick-generate" })
})

it("remembers the route of each group", async () => {
  open()
  await name("Q3 review")
  await choose(t("shell.create.route.standard.title"))
  await choose(t("shell.create.group.existing.title"))
  await see(t("shell.create.validation.route"))
  expect(submit().disabled).toBe(true)
  await choose(t("shell.create.route.beautify.title"))
  await choose(t("shell.create.group.new.title"))
  expect(submit().textContent).toBe(t("shell.create.submit.standard"))
  await choose(t("shell.create.group.existing.title"))
  expect([submit().textContent, submit().disabled]).toEqual([t("shell.create.submit.existing"), false])

  setWorkflow("fill-native-pptx")
  flush()
  fireEvent.submit(submit())
  await settled()
  expect(sent()).toMatchObject({ name: "Q3 review", workflowType: "fill-native-pptx" })
})

it("sends the chosen template, except with a deck that has its own design", async () => {
  open(CREATION_ROUTES, template)
  await name("Q3 review")
  await choose(t("shell.create.group.existing.title"))
  await see(t("shell.create.templatePaused"))
  await choose(t("shell.create.route.fill.title"))
  fireEvent.submit(submit())
  await settled()
  expect(sent()).not.toHaveProperty("template")

  await choose(t("shell.create.group.new.title"))
  await see("Northwind Blue")
  fireEvent.submit(submit())
  await settled()
  const { name: _, kind: __, ...selection } = template
  expect(sent()!.template).toEqual(selection)
  await press(t("templateCenter.create.remove"))
  fireEvent.submit(submit())
  await settled()
  expect(sent()).not.toHaveProperty("template")
})

it("keeps what was entered when the project can't be created", async () => {
  open()
  await name("Q3 review")
  const answer = later<never>()
  vi.mocked(api.vanteloProjects.create).mockReturnValueOnce(answer.promise)
  fireEvent.submit(submit())
  await settled()
  expect([submit().textContent, submit().disabled]).toEqual([t("shell.create.submitting"), true])
  answer.refuse(new Error("disk full"))
  await see(t("shell.create.error"))
  await name("Q3 reviews")
  expect(screen.queryByText(t("shell.create.error"))).toBeNull()
  expect(submit().disabled).toBe(false)
})
