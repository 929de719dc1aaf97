import { InterpreterRuntimeError, typeError } from "../value/errors.ts"
import type { Value } from "../value/Value.ts"
import type { Run } from "./evaluate.ts"

interface Binding {
  value: Value
  readonly isMutable: boolean
  /** Parameters have their names before they have their values. */
  isReady: boolean
}

const referenceError = (message: string) => new InterpreterRuntimeError(message, { name: "ReferenceError" })

/** The names of one block, around which lie those of the blocks that hold it. */
export class Scope {
  readonly run: Run
  private readonly outer: Scope | undefined
  private readonly bindings = new Map<string, Binding>()

  constructor(run: Run, outer?: Scope) {
    this.run = run
    this.outer = outer
  }

  inner(): Scope {
    return new Scope(this.run, this)
  }

  /** Beside this one, with the same names and values, which change by themselves from now on. */
  copy(): Scope {
    const copy = new Scope(this.run, this.outer)
    for (const [name, binding] of this.bindings) copy.bindings.set(name, { ...binding })
    return copy
  }

  declare(name: string, value: Value, isMutable: boolean): void {
    if (this.bindings.get(name)?.isReady)
      throw new InterpreterRuntimeError(`Identifier '${name}' has already been declared.`)
    this.bindings.set(name, { value, isMutable, isReady: true })
  }

  /** Names that may not be read yet. */
  announce(names: ReadonlyArray<string>): void {
    for (const name of names) this.bindings.set(name, { value: undefined, isMutable: true, isReady: false })
  }

  has(name: string): boolean {
    return this.find(name) !== undefined
  }

  get(name: string): Value {
    const binding = this.require(name)
    if (!binding.isReady) throw referenceError(`Cannot access '${name}' before initialization.`)
    return binding.value
  }

  set(name: string, value: Value): void {
    const binding = this.require(name)
    if (!binding.isMutable) throw typeError(`Cannot assign to constant '${name}'.`)
    binding.value = value
  }

  private find(name: string): Binding | undefined {
    return this.bindings.get(name) ?? this.outer?.find(name)
  }

  private require(name: string): Binding {
    const binding = this.find(name)
    if (!binding) throw referenceError(`Unknown identifier '${name}'.`)
    return binding
  }
}
