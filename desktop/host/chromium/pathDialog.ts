import { existsSync, statSync } from "node:fs"
import { dirname, isAbsolute } from "node:path"
import type { HostWindow } from "../port/HostWindow.ts"
import type { FileAnswer, FileQuestion } from "../system/askForFiles.ts"
import { type DialogContent, type DialogWindows, escapeHtml } from "./DialogWindows.ts"
import { messageBox } from "./messageBox.ts"

/** Has the user type the path, where the system has no dialog for files. A wrong one is asked for again. */
export const pathDialog = async (
  windows: DialogWindows,
  owner: HostWindow | undefined,
  question: FileQuestion,
): Promise<FileAnswer> => {
  let typed: string | undefined = question.defaultPath ?? ""
  let problem = ""
  while ((typed = await windows.ask(owner, contentOf(question, typed, problem))) !== undefined) {
    const paths = typed.split("\n").filter(Boolean)
    problem = problemOf(question, paths)
    if (!problem && (await mayReplace(windows, owner, question, paths))) return paths
  }
  return undefined
}

const isFolder = (path: string): boolean => existsSync(path) && statSync(path).isDirectory()

const problemOf = ({ kind }: FileQuestion, paths: readonly string[]): string => {
  if (paths.length === 0 || !paths.every(isAbsolute)) return "Give the whole path"
  if (kind === "save" && !paths.every((path) => existsSync(dirname(path)))) return "There is no such folder"
  if (kind === "save") return paths.some(isFolder) ? "This is a folder: add the file's name" : ""
  const fits = (path: string) => existsSync(path) && isFolder(path) === (kind === "folders")
  return paths.every(fits) ? "" : `There is no such ${kind === "folders" ? "folder" : "file"}`
}

const mayReplace = async (
  windows: DialogWindows,
  owner: HostWindow | undefined,
  { kind, title }: FileQuestion,
  [path = ""]: readonly string[],
): Promise<boolean> => {
  if (kind !== "save" || !existsSync(path)) return true
  const message = "The file exists already. Replace it?"
  const buttons = ["Replace", "Cancel"]
  return (await messageBox(windows, owner, { type: "warning", title, message, detail: path, buttons })) === 0
}

const contentOf = ({ title, multiple }: FileQuestion, typed: string, problem: string): DialogContent => ({
  title,
  width: 520,
  height: multiple ? 300 : 220,
  body: `<form><label>${escapeHtml(title)}${
    multiple
      ? `<textarea name="path" rows="5" autofocus>${escapeHtml(typed)}</textarea>`
      : `<input name="path" value="${escapeHtml(typed)}" autofocus>`
  }</label><output>${escapeHtml(problem)}</output>
    <footer><button type="button">Cancel</button><button class="default">OK</button></footer></form>`,
  script: `
    const form = document.forms[0]
    form.onsubmit = (event) => { event.preventDefault(); answer(form.path.value) }
    document.querySelector("[type=button]").onclick = () => close()
    addEventListener("keydown", ({ key }) => key === "Escape" && close())`,
})
