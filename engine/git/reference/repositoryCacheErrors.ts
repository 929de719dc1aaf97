/** Why a repository can't be had. */
import { Schema } from "effect"

const { String } = Schema

export class InvalidRepositoryError extends Schema.TaggedError<InvalidRepositoryError>()(
  "RepositoryCacheInvalidRepositoryError",
  { repository: String, message: String },
) {}

export class InvalidBranchError extends Schema.TaggedError<InvalidBranchError>()("RepositoryCacheInvalidBranchError", {
  branch: String,
  message: String,
}) {}

export class CloneFailedError extends Schema.TaggedError<CloneFailedError>()("RepositoryCacheCloneFailedError", {
  repository: String,
  message: String,
}) {}

export class FetchFailedError extends Schema.TaggedError<FetchFailedError>()("RepositoryCacheFetchFailedError", {
  repository: String,
  message: String,
}) {}

export class CheckoutFailedError extends Schema.TaggedError<CheckoutFailedError>()(
  "RepositoryCacheCheckoutFailedError",
  { repository: String, branch: String, message: String },
) {}

export class ResetFailedError extends Schema.TaggedError<ResetFailedError>()("RepositoryCacheResetFailedError", {
  repository: String,
  message: String,
}) {}

export class LockFailedError extends Schema.TaggedError<LockFailedError>()("RepositoryCacheLockFailedError", {
  localPath: String,
  message: String,
}) {}

export class OperationError extends Schema.TaggedError<OperationError>()("RepositoryCacheOperationError", {
  operation: String,
  path: String,
  message: String,
}) {}

const all = [
  ...[InvalidRepositoryError, InvalidBranchError, CloneFailedError, FetchFailedError],
  ...[CheckoutFailedError, ResetFailedError, LockFailedError, OperationError],
] as const
export type CacheError = InstanceType<(typeof all)[number]>

export const isError = (value: unknown): value is CacheError => all.some((kind) => value instanceof kind)
