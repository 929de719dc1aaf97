import type { ClipboardImage } from "../port/Desktop.ts"
import type { DevTools } from "./DevTools.ts"
import { hostPage } from "./pageAddress.ts"

const readImage = `navigator.clipboard.read().then(async (items) => {
  const item = items.find(({ types }) => types.includes("image/png"))
  if (!item) return null
  const blob = await item.getType("image/png")
  const { width, height } = await createImageBitmap(blob)
  const url = await new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result)
    reader.readAsDataURL(blob)
  })
  return { png: url.slice(url.indexOf(",") + 1), width, height }
})`

/**
 * Only a page can read the clipboard, so a hidden one does. It has an origin of its own, because the application's
 * pages may not read the clipboard, not even for this moment.
 */
export const readClipboardImage = async (devTools: DevTools): Promise<ClipboardImage | undefined> => {
  const { browser } = devTools
  const permission = { origin: new URL(hostPage).origin, permissions: ["clipboardReadWrite" as const] }
  await browser.send("Browser.grantPermissions", permission)
  const { targetId } = await browser.send("Target.createTarget", { url: hostPage, hidden: true })
  try {
    const page = await devTools.attach(targetId)
    await page.send("Emulation.setFocusEmulationEnabled", { enabled: true })
    const { result, exceptionDetails } = await page.send("Runtime.evaluate", {
      expression: readImage,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    const image = result.value as { readonly png: string; readonly width: number; readonly height: number } | null
    return image ? { ...image, png: Buffer.from(image.png, "base64") } : undefined
  } finally {
    await browser.send("Target.closeTarget", { targetId })
  }
}
