/** Errors that keep their name and their facts on the way to another process: `{name, data}`. */
import { Schema } from "effect"

interface Instance<Name extends string, Data> extends NamedError {
  readonly name: Name
  readonly data: Data
  toObject(): { readonly name: Name; readonly data: Data }
}

/** The class of one name. */
export interface NamedErrorClass<Name extends string, Data extends Schema.Constraint> {
  new (data: Data["Type"], options?: ErrorOptions): Instance<Name, Data["Type"]>
  /** The errors' name. That of the class itself is the one which its author gives it. */
  readonly errorName: Name
  /** The form in which the error travels. */
  readonly Schema: Schema.Struct<{ readonly name: Schema.Literal<Name>; readonly data: Data }>
  /** True for a plain copy too, such as one that came over the wire. */
  readonly isInstance: (value: unknown) => value is { readonly name: Name; readonly data: Data["Type"] }
}

export abstract class NamedError extends Error {
  abstract readonly data: unknown
  abstract toObject(): { readonly name: string; readonly data: unknown }

  static hasName(value: unknown, name: string): boolean {
    return typeof value === "object" && value !== null && "name" in value && value.name === name
  }

  /** `class JsonError extends NamedError.create("ConfigJsonError", { path: Schema.String }) {}` */
  static create<const Name extends string, const Fields extends Schema.Struct.Fields>(
    name: Name,
    fields: Fields,
  ): NamedErrorClass<Name, Schema.Struct<Fields>>
  static create<const Name extends string, Data extends Schema.Top>(name: Name, data: Data): NamedErrorClass<Name, Data>
  static create(name: string, shape: Schema.Struct.Fields | Schema.Top): NamedErrorClass<string, any> {
    const data = Schema.isSchema(shape) ? shape : Schema.Struct(shape)
    return class extends NamedError {
      static readonly errorName = name
      static readonly Schema = Schema.Struct({ name: Schema.Literal(name), data }).annotate({ identifier: name })
      static readonly isInstance = (value: unknown): value is { name: string; data: unknown } =>
        NamedError.hasName(value, name)

      override readonly name = name
      override readonly data: unknown

      constructor(data: unknown, options?: ErrorOptions) {
        super(name, options)
        this.data = data
      }

      override toObject() {
        return { name, data: this.data }
      }
    }
  }

  static readonly Unknown: NamedErrorClass<
    "UnknownError",
    Schema.Struct<{ readonly message: Schema.String; readonly ref: Schema.optionalKey<Schema.String> }>
  > = NamedError.create("UnknownError", { message: Schema.String, ref: Schema.optionalKey(Schema.String) })
}
