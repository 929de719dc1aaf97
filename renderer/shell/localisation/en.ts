export const en = {
  "shell.brand.subtitle": "Editable presentations",
  "shell.sidebar.collapse": "Collapse sidebar",
  "shell.sidebar.expand": "Expand sidebar",
  "shell.status.desktop": "Files stay on this device",
  "shell.theme.system": "Appearance: same as the system",
  "shell.theme.light": "Appearance: light",
  "shell.theme.dark": "Appearance: dark",
  "shell.welcome.title": "A brief becomes a deck you can edit",
  "shell.welcome.description":
    "Vantelo turns a brief, documents or an old deck into a PowerPoint file. Its text, shapes and charts stay editable.",
  "shell.welcome.note": "This version can’t create projects yet.",
}
