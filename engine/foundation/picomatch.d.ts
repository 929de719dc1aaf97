/** The part of the package that the engine uses; it brings no types of its own. */
declare module "picomatch" {
  interface Options {
    /** Whether wildcards match names that begin with a dot. */
    readonly dot?: boolean
  }
  interface Scan {
    /** The leading directories that hold no wildcard, with their escapes. */
    readonly base: string
    readonly glob: string
    readonly negated: boolean
  }
  function picomatch(pattern: string, options?: Options): (path: string) => boolean
  namespace picomatch {
    function scan(pattern: string): Scan
  }
  export default picomatch
}
