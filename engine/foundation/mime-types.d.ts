/** The part of the package that the engine uses; it brings no types of its own. */
declare module "mime-types" {
  const mimeTypes: { readonly lookup: (path: string) => string | false }
  export default mimeTypes
}
