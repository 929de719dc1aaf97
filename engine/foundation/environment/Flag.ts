/** What the environment tells the engine before any configuration file is read. */
import { Config, ConfigProvider, Effect } from "effect"

type Environment = Readonly<Record<string, string | undefined>>

const isTrue = (value: string | undefined) => value === "true" || value === "1"

/** A switch that its reader evaluates when it needs it: `yield* Flag.TESSARET_EXPERIMENTAL_FILEWATCHER`. */
const setting = (env: Environment, name: string): Effect.Effect<boolean, Config.ConfigError> =>
  Effect.suspend(() =>
    Config.Boolean(name)
      .pipe(Config.withDefault(false))
      .parse(ConfigProvider.fromEnvRecord({ [name]: env[name] })),
  )

/** Plain fields keep the value of the engine's start; getters follow the environment. */
export const flagsOf = (env: Environment, platform: NodeJS.Platform) => ({
  TESSARET_CONFIG: env["TESSARET_CONFIG"],
  TESSARET_CONFIG_CONTENT: env["TESSARET_CONFIG_CONTENT"],
  get TESSARET_CONFIG_DIR() {
    return env["TESSARET_CONFIG_DIR"]
  },
  get TESSARET_DISABLE_PROJECT_CONFIG() {
    return isTrue(env["TESSARET_DISABLE_PROJECT_CONFIG"])
  },
  get TESSARET_DISABLE_SHARE() {
    return isTrue(env["TESSARET_DISABLE_SHARE"])
  },
  get TESSARET_PERMISSION() {
    return env["TESSARET_PERMISSION"]
  },
  TESSARET_DISABLE_AUTOCOMPACT: isTrue(env["TESSARET_DISABLE_AUTOCOMPACT"]),
  TESSARET_DISABLE_PRUNE: isTrue(env["TESSARET_DISABLE_PRUNE"]),
  TESSARET_DB: env["TESSARET_DB"],
  TESSARET_DISABLE_FFF:
    env["TESSARET_DISABLE_FFF"] === undefined ? platform === "win32" : isTrue(env["TESSARET_DISABLE_FFF"]),
  TESSARET_EXPERIMENTAL_FILEWATCHER: setting(env, "TESSARET_EXPERIMENTAL_FILEWATCHER"),
  TESSARET_EXPERIMENTAL_DISABLE_FILEWATCHER: setting(env, "TESSARET_EXPERIMENTAL_DISABLE_FILEWATCHER"),
  TESSARET_DISABLE_MODELS_FETCH: isTrue(env["TESSARET_DISABLE_MODELS_FETCH"]),
  TESSARET_MODELS_URL: env["TESSARET_MODELS_URL"],
  TESSARET_MODELS_PATH: env["TESSARET_MODELS_PATH"],
  get TESSARET_CLIENT() {
    return env["TESSARET_CLIENT"] ?? "cli"
  },
  TESSARET_FAKE_VCS: env["TESSARET_FAKE_VCS"],
  TESSARET_GIT_BASH_PATH: env["TESSARET_GIT_BASH_PATH"],
  TESSARET_SERVER_USERNAME: env["TESSARET_SERVER_USERNAME"],
  TESSARET_SERVER_PASSWORD: env["TESSARET_SERVER_PASSWORD"],
  TESSARET_WORKSPACE_ID: env["TESSARET_WORKSPACE_ID"],
  TESSARET_PRINT_LOGS: isTrue(env["TESSARET_PRINT_LOGS"]),
  TESSARET_LOG_LEVEL: env["TESSARET_LOG_LEVEL"],
  OTEL_EXPORTER_OTLP_ENDPOINT: env["OTEL_EXPORTER_OTLP_ENDPOINT"],
  OTEL_EXPORTER_OTLP_HEADERS: env["OTEL_EXPORTER_OTLP_HEADERS"],
})

export const Flag = flagsOf(process.env, process.platform)
