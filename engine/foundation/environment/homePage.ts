/** By which other services know the engine. */
export const homePage = "https://tessaret.ai/"
