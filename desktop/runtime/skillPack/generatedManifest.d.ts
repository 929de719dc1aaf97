/** The manifest is made from the skill pack, so a fresh checkout lacks it until something has been started. */
declare module "*/runtime/manifests/daz-urezid.json" {
  const manifest: unknown
  export default manifest
}
