import type { TranslationKey } from "./VanteloTranslator.ts"

export const zhCN: Readonly<Record<TranslationKey, string>> = {
  "shell.brand.subtitle": "可编辑的演示文稿",
  "shell.sidebar.collapse": "收起侧栏",
  "shell.sidebar.expand": "展开侧栏",
  "shell.status.desktop": "文件保存在本机",
  "shell.theme.system": "外观：跟随系统",
  "shell.theme.light": "外观：浅色",
  "shell.theme.dark": "外观：深色",
  "shell.welcome.title": "一份需求，变成可编辑的演示文稿",
  "shell.welcome.description":
    "Vantelo 把需求说明、文档或旧稿变成 PowerPoint\u00a0文件，文字、图形和图表都能继续修改。",
  "shell.welcome.note": "当前版本还不能创建项目。",
}
