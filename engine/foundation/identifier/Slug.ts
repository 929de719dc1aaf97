/** Short names for people: two words, not unique. */
const adjectives =
  "brave calm clever cosmic crisp curious eager gentle glowing happy hidden jolly kind lucky mighty misty neon nimble " +
  "playful proud quick quiet shiny silent stellar sunny swift tidy witty"
const nouns =
  "cabin cactus canyon circuit comet eagle engine falcon forest garden harbor island knight lagoon meadow moon " +
  "mountain nebula orchid otter panda pixel planet river rocket sailor squid star tiger wizard wolf"

const anyOf = (words: string) => {
  const list = words.split(" ")
  return list[Math.floor(Math.random() * list.length)]
}

/** "brave-cabin" */
export const create = (): string => `${anyOf(adjectives)}-${anyOf(nouns)}`

/** "Add Dark Mode!" → "add-dark-mode". Empty for a text without such letters or digits. */
export const from = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
