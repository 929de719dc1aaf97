/** What the host itself asks and says. */
const texts = {
  en: {
    ok: "OK",
    cancel: "Cancel",
    replace: "Replace",
    mayReplace: "The file exists already. Replace it?",
    pathMissing: "Type a path, such as ~/Documents",
    noFolder: "There is no such folder",
    noFile: "There is no such file",
    isFolder: "This is a folder: add the file's name",
    otherKind: "Only these kinds of files fit here:",
  },
  zh: {
    ok: "确定",
    cancel: "取消",
    replace: "替换",
    mayReplace: "文件已存在。要替换它吗？",
    pathMissing: "请输入路径，例如 ~/Documents",
    noFolder: "没有这个文件夹",
    noFile: "没有这个文件",
    isFolder: "这是一个文件夹，请加上文件名",
    otherKind: "此处只能使用以下类型的文件：",
  },
} as const

export type HostTexts = Readonly<Record<keyof typeof texts.en, string>>

/** Every Chinese locale reads Simplified Chinese, every other one English. */
export const hostTexts = (language = ""): HostTexts => texts[language.startsWith("zh") ? "zh" : "en"]
