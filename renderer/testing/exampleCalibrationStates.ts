import type { CalibrationProposal, DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { VanteloExportTask } from "@vantelo/contracts/export"
import { type ExampleSlide, exampleDeck, idOf } from "./slides/exampleDeck.ts"
import { isElement, previewOf, type SlidePart } from "./slides/slideDrawing.ts"

type Workspace = DeliveryCalibrationWorkspace
type Activity = NonNullable<Workspace["activity"]>

/** A moment of calibration that differs from a quiet deck. */
export interface ExampleCalibrationState {
  /** The slide in focus, counted from 1. */
  readonly page?: number
  readonly workspace?: Partial<Workspace>
  /** Slides with something else to tell than their order. */
  readonly states?: Readonly<Record<number, Workspace["pages"][number]["state"]>>
  readonly exportTask?: VanteloExportTask
}

const at = (day: number, time: string) => `2026-10-${String(day).padStart(2, "0")}T${time}+08:00`
const event = (
  type: Workspace["timeline"][number]["type"],
  summary: string,
  occurredAt: string,
  version?: number,
): Workspace["timeline"][number] => ({
  id: idOf(Date.parse(occurredAt) % 1e9),
  type,
  summary: `calibration.timeline.${summary}`,
  occurredAt,
  ...(version && { calibrationVersionId: idOf(200 + version) }),
})

export const exampleTimeline = [
  event("VERSION_CREATED", "version.changed", at(12, "16:42:10"), 4),
  event("PROPOSAL_RESOLVED", "proposal.accepted", at(12, "16:38:55")),
  event("EXPORTED", "exported", at(9, "18:05:31")),
  event("DELIVERY_CONFIRMED", "delivery.confirmed", at(9, "18:05:12")),
  event("QUALITY_CHECKED", "quality.checked", at(9, "18:05:11")),
  event("VERSION_CREATED", "version.restored", at(9, "17:58:40"), 3),
  event("VERSION_CREATED", "version.changed", at(9, "17:41:02"), 2),
  event("VERSION_CREATED", "version.created", at(9, "11:20:47"), 1),
]

export const exampleExport = (version: number): Workspace["exports"][number] => ({
  id: idOf(300 + version),
  version,
  qualityStatus: "PASSED",
  pageCount: 8,
  legacySnapshot: false,
  createdAt: at(9, "18:05:31"),
})

export const queueItem = (kind: Workspace["queue"][number]["kind"], name: string): Workspace["queue"][number] => ({
  id: `queue-${name}`,
  kind,
  priority: 0,
  title: `calibration.queue.${name}.title`,
  recommendedAction: `calibration.queue.${name}.action`,
})

export const exampleReadiness = (state: Workspace["readiness"]["state"]): Workspace["readiness"] => ({
  state,
  blockers: state === "NOT_READY" ? ["PROPOSAL_PENDING"] : [],
  openErrorCount: 0,
  unacceptedWarningCount: 0,
})

const replaceText = (parts: readonly SlidePart[], texts: Readonly<Record<string, string>>) =>
  parts.map((part) => (isElement(part) && texts[part.id] ? { ...part, text: texts[part.id]! } : part))

/** The same slide after the agent has said the result first. */
const improved = (slide: ExampleSlide, chinese: boolean) => {
  const texts = chinese
    ? { title: "收入比计划多 240 万", figure: "+240 万", reading: "高于计划，其中六成\n来自续约" }
    : {
        title: "Revenue beat the plan by 2.4M",
        figure: "+2.4M",
        reading: "above plan, six tenths\nof it from renewals",
      }
  return replaceText(slide.parts, texts)
}

const shorterTitles = (chinese: boolean) =>
  chinese
    ? ["第三季度汇报", "收入 +18%", "续约带动增长", "毛利率 41%", "亚洲领先", "三项风险", "启动深圳中心", "九十天计划"]
    : [
        "Q3 review",
        "Revenue up 18%",
        "Renewals lead",
        "Margin 41%",
        "Asia leads",
        "Three risks",
        "Open Shenzhen in Q1",
        "Next steps",
      ]

const proposalBase = {
  id: idOf(400),
  baseCalibrationVersionId: idOf(204),
  risk: "HIGH",
  createdAt: at(12, "16:50:00"),
  updatedAt: at(12, "16:51:00"),
} as const

type Unfinished = Readonly<Record<number, CalibrationProposal["pages"][number]["status"]>>

const deckProposal = (
  slides: readonly ExampleSlide[],
  chinese: boolean,
  status: "PARTIAL" | "CONFLICTED",
  unfinished: Unfinished,
): CalibrationProposal => ({
  ...proposalBase,
  scope: { kind: "DECK" },
  instruction: "Shorter titles",
  status,
  summary: `pages:${slides.length - Object.keys(unfinished).length}/${slides.length}`,
  pages: slides.map((slide, index) => {
    const pageStatus = unfinished[index + 1] ?? "READY"
    return {
      pageId: slide.id,
      status: pageStatus,
      beforePreviewUrl: previewOf(slide.parts),
      ...(pageStatus === "READY" && {
        afterPreviewUrl: previewOf(replaceText(slide.parts, { title: shorterTitles(chinese)[index]! })),
      }),
    }
  }),
})

const done = "COMPLETED" as const
const activityBase = { taskId: "run-1", goal: "Shorter titles" }
const prepared = {
  key: "prepare-context",
  state: done,
  resultSummary: "calibration.activity.prepare-context.completed",
}

const deckActivity = (slides: readonly ExampleSlide[], failed: readonly number[]): Activity => ({
  ...activityBase,
  status: "FAILED",
  completed: slides.length + 1 - failed.length,
  total: slides.length + 2,
  steps: [
    prepared,
    ...slides.map(({ id }, index) =>
      failed.includes(index + 1)
        ? { key: `page-${id}`, state: "FAILED" as const }
        : { key: `page-${id}`, state: done, resultSummary: "calibration.activity.page.completed" },
    ),
    { key: "verify-proposal", state: "PENDING" },
  ],
})

const localActivity = (status: "RUNNING" | "COMPLETED", completed: number): Activity => ({
  ...activityBase,
  status,
  completed,
  total: 3,
  steps: (["prepare-context", "agent-proposal", "verify-proposal"] as const).map((key, index) => ({
    key,
    state: index < completed ? done : index === completed ? "RUNNING" : "PENDING",
    ...(index < completed && {
      resultSummary: `calibration.activity.${key === "agent-proposal" ? "agent" : key}.completed`,
    }),
  })),
})

const exportTask = (task: Pick<VanteloExportTask, "status" | "phase" | "canCancel" | "delivery">, steps: number) => ({
  taskId: idOf(500),
  projectId: "project-00",
  projectRevision: 12,
  progress: { completedSteps: steps, totalSteps: 3 as const },
  startedAt: "2026-10-12T08:50:00.000Z",
  updatedAt: "2026-10-12T08:50:01.000Z",
  ...task,
})

const notReady = { readiness: exampleReadiness("NOT_READY"), queue: [queueItem("PROPOSAL", "proposal")] }

export const exampleCalibrationStates = (chinese = false) => {
  const slides = exampleDeck(chinese)
  const second = slides[1]!
  const pageProposal = (status: "RUNNING" | "READY" | "ACCEPTED"): CalibrationProposal => ({
    ...proposalBase,
    scope: { kind: "PAGE", pageId: second.id },
    instruction: "Say the result first",
    status,
    ...(status === "RUNNING" && { updatedAt: new Date().toISOString() }),
    ...(status !== "RUNNING" && { summary: "commands:3;categories:text" }),
    pages: [
      {
        pageId: second.id,
        status: status === "RUNNING" ? status : "READY",
        beforePreviewUrl: previewOf(second.parts),
        ...(status !== "RUNNING" && { afterPreviewUrl: previewOf(improved(second, chinese)) }),
      },
    ],
  })
  const everySlide = Object.fromEntries(slides.map((_, index) => [index + 1, "PROPOSAL" as const]))
  return {
    quiet: {},
    table: { page: 5 },
    cards: { page: 6 },
    picture: { page: 7 },
    lastSlide: { page: 8 },
    issueFound: {
      page: 6,
      workspace: {
        readiness: { ...exampleReadiness("NOT_READY"), blockers: ["BLOCKING_ISSUES_PRESENT"], openErrorCount: 1 },
        queue: [
          {
            id: "issue:contrast",
            kind: "BLOCKING_ISSUE",
            priority: 0,
            pageId: slides[5]!.id,
            title: "calibration.issue.contrast",
            recommendedAction: "calibration.queue.issue.action",
          },
        ],
        issues: [
          {
            id: "contrast",
            evidenceId: idOf(600),
            ruleId: "contrast",
            pageId: slides[5]!.id,
            severity: "error",
            summaryKey: "calibration.issue.contrast",
            accepted: false,
          },
        ],
      },
    },
    proposalRunning: {
      states: { 2: "PROPOSAL" },
      workspace: { ...notReady, proposal: pageProposal("RUNNING"), activity: localActivity("RUNNING", 1) },
    },
    proposalGivenUp: {
      workspace: {
        proposal: { ...pageProposal("RUNNING"), status: "CANCELLED" as const },
        activity: { ...localActivity("RUNNING", 1), status: "FAILED" as const },
      },
    },
    proposalDeclined: {
      workspace: {
        proposal: { ...pageProposal("RUNNING"), status: "CANCELLED" as const },
        activity: {
          ...localActivity("RUNNING", 1),
          status: "FAILED" as const,
          words: chinese ? "我没有照片可以用。" : "I have no photographs to show.",
        },
      },
    },
    proposalReady: {
      states: { 2: "PROPOSAL" },
      workspace: { ...notReady, proposal: pageProposal("READY"), activity: localActivity("COMPLETED", 3) },
    },
    proposalAccepted: {
      workspace: { proposal: pageProposal("ACCEPTED"), activity: localActivity("COMPLETED", 3) },
    },
    proposalPartial: {
      page: 3,
      states: everySlide,
      workspace: {
        ...notReady,
        proposal: deckProposal(slides, chinese, "PARTIAL", { 2: "FAILED", 6: "FAILED" }),
        activity: deckActivity(slides, [2, 6]),
      },
    },
    proposalConflicted: {
      page: 1,
      states: everySlide,
      workspace: {
        ...notReady,
        proposal: deckProposal(slides, chinese, "CONFLICTED", { 1: "CONFLICTED" }),
        activity: deckActivity(slides, [1]),
      },
    },
    exporting: { exportTask: exportTask({ status: "RUNNING", phase: "GENERATING", canCancel: true }, 1) },
    delivered: {
      page: 1,
      workspace: {
        readiness: exampleReadiness("EXPORTED"),
        timeline: [
          event("EXPORTED", "exported", at(12, "16:51:20")),
          event("DELIVERY_CONFIRMED", "delivery.confirmed", at(12, "16:50:58")),
          event("QUALITY_CHECKED", "quality.checked", at(12, "16:50:57")),
          ...exampleTimeline,
        ],
        exports: [exampleExport(2), exampleExport(1)],
      },
    },
  } as const satisfies Record<string, ExampleCalibrationState>
}
