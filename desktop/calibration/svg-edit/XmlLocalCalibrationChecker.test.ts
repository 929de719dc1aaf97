import { expect, it } from "vitest"
import { XmlLocalCalibrationChecker } from "./XmlLocalCalibrationChecker.ts"

const { check } = new XmlLocalCalibrationChecker()
const count = (content: string, attributes = 'viewBox="0 0 1280 720"') => {
  const { errorCount, warningCount } = check(`<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${content}</svg>`)
  return `${errorCount}/${warningCount}`
}

it("counts a page that can't be read as one error", () => {
  for (const svg of [" ", "<svg", "<svg/>", '<svg xmlns="http://www.w3.org/2000/svg"/>']) {
    expect(check(svg), svg).toEqual({ errorCount: 1, warningCount: 0 })
  }
})

it("counts parts outside the canvas, pictures from elsewhere and filtered groups", () => {
  const bounds = (value: string) => count(`<g data-pptx-bounds="${value}"/>`)
  expect(["0 0 1280 720", "0,0 1280,720"].map(bounds)).toEqual(["0/0", "0/0"])
  expect(["0 0 1281 720", "10 10 100", "-1 0 10 10", "0 0 0 10"].map(bounds)).toEqual(["1/0", "1/0", "1/0", "1/0"])
  expect(count('<g data-pptx-bounds="0 0 9 9"/>', 'viewBox="0 0 0 720" width="8" height="9"')).toBe("1/0")
  const picture = (reference: string) => count(`<image href="${reference}" xlink:href="x" xmlns:xlink="x"/>`)
  expect(["../images/a%20b.png", "data:image/png;base64,AAA="].map(picture)).toEqual(["0/0", "0/0"])
  const unsafe = ["", "../icons/a.png", "images/a.png", "data:image/svg+xml;base64,AAAA", "http://example.com/a.png"]
  expect(new Set(unsafe.map(picture))).toEqual(new Set(["1/0"]))
  expect(count('<image/><g filter="url(#a)"><image/></g><rect filter="url(#a)"/>')).toBe("2/1")
})
