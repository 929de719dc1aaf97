const start = String.raw`(?:[A-Za-z]:\\|/(?:Users|home|private|tmp|var|Volumes)/)`

// Folders may have blanks in their names, as in "C:\Users\Jane Doe\deck.pptx". In quotes a path ends with them. Else a
// few words belong to it when they lead to another separator.
const quoted = String.raw`(?<=(["'\x60]))${start}[^\r\n]+?\1\S*`
const plain = String.raw`${start}\S+(?:(?: +[^\s\\/:]+){1,4}[\\/]\S*)*`
const localPath = new RegExp(`${quoted}|${plain}`, "g")

/** Takes the names of local folders and files out of a text: they often hold the name of a person. */
export const redactLocalPaths = (text: string): string => text.replace(localPath, "<path>")
