// What a new window shows until its first page: nothing, in the right colour.
const options = new URLSearchParams(location.search)
document.title = options.get("title")
document.documentElement.style.background = options.get("color")
