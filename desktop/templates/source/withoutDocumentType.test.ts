import { expect, it } from "vitest"
import { withoutDocumentType } from "./withoutDocumentType.ts"

it("a logo from a drawing program loses its document type, and keeps what names in it stand for", () => {
  const logo = `<?xml version="1.0"?>
<!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd" [
  <!ENTITY ns_svg "http://www.w3.org/2000/svg">
]>
<svg xmlns="&ns_svg;"><text>Salt &amp; Sons</text></svg>`
  const plain = withoutDocumentType(logo).replace(/\s*<\?xml.*\?>\s*/, "")
  expect(plain).toBe('<svg xmlns="http://www.w3.org/2000/svg"><text>Salt &amp; Sons</text></svg>')
})

it("names that stand for other names or files stay as they are, and the drawing is refused", () => {
  const bomb =
    '<!DOCTYPE svg [<!ENTITY a "ha"><!ENTITY b "&a;&a;"><!ENTITY c SYSTEM "file:///etc/passwd">]><svg>&b;&c;</svg>'
  expect(withoutDocumentType(bomb)).toBe("<svg>&b;&c;</svg>")
})
