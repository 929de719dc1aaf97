/** The part of the package that the engine uses; it brings no types of its own. */
declare module "cross-spawn" {
  import type { ChildProcess, SpawnOptions } from "node:child_process"

  interface Parsed {
    readonly command: string
    readonly args: ReadonlyArray<string>
    readonly options: SpawnOptions
  }
  function spawn(command: string, args: ReadonlyArray<string>, options: SpawnOptions): ChildProcess
  namespace spawn {
    /** What has to be started on Windows to run a program or script as a shell would find it. */
    function _parse(command: string, args: ReadonlyArray<string>, options: SpawnOptions): Parsed
  }
  export default spawn
}
