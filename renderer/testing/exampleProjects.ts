import type { ProjectStatus, WorkflowType } from "@vantelo/contracts/project"
import type { VanteloProjectWorkspace } from "@vantelo/contracts/projectChannels"

type Row = readonly [
  en: string,
  zh: string,
  workflow: WorkflowType,
  status: ProjectStatus,
  slides: number,
  hoursAgo: number,
]

const rows: readonly Row[] = [
  ["Q3 board review", "第三季度董事会汇报", "quick-generate", "READY_FOR_REVIEW", 8, 0.05],
  ["Shenzhen centre: site options", "深圳中心选址方案", "quick-generate", "GENERATING", 5, 0.2],
  [
    "Pricing 2027, decision for the sales leads",
    "2027 年定价方案：提交销售负责人决策",
    "generate-pptx",
    "WAITING_SOLUTION_CONFIRMATION",
    14,
    3.4,
  ],
  ["Onboarding for new engineers", "新工程师入职培训", "beautify-pptx", "COMPLETED", 22, 26],
  ["Series B story", "B 轮融资路演", "quick-generate", "COMPLETED", 12, 51],
  ["Customer council, autumn", "秋季客户顾问会", "quick-generate", "PAUSED", 6, 76],
  ["Quarterly numbers for the works council", "季度数据说明会", "fill-native-pptx", "COMPLETED", 9, 121],
  ["Why renewals carried the year", "续约如何支撑全年增长", "quick-generate", "FAILED", 4, 170],
  ["Safety briefing, Rotterdam plant", "鹿特丹工厂安全简报", "quick-generate", "COMPLETED", 10, 268],
  ["Hiring plan", "招聘计划", "quick-generate", "CREATED", 0, 290],
  ["Product principles", "产品原则", "generate-pptx", "COMPLETED", 18, 410],
  [
    "Supplier day: what changes in spring and what stays as it is",
    "供应商大会：明年春季的变化与不变",
    "beautify-pptx",
    "COMPLETED",
    31,
    620,
  ],
  [
    "Research readout: how teams prepare a board meeting",
    "调研结论：团队如何准备董事会",
    "quick-generate",
    "CANCELLED",
    3,
    1100,
  ],
  ["Annual review 2025", "2025 年度回顾", "quick-generate", "COMPLETED", 20, 8700],
]

/** Fixed, so that pictures of the same state are the same. */
export const exampleNow = new Date("2026-11-17T14:32:00")

const before = (hours: number) => new Date(exampleNow.getTime() - hours * 3_600_000).toISOString()

export const exampleProject = (fields: Partial<VanteloProjectWorkspace> = {}): VanteloProjectWorkspace => ({
  id: "project-00",
  name: "Q3 board review",
  workflowType: "quick-generate",
  status: "READY_FOR_REVIEW",
  statusRevision: 6,
  pageCount: 8,
  canvasFormat: "ppt169",
  language: "en-GB",
  dazUrezidVersion: "4.2.0",
  createdAt: before(30),
  updatedAt: before(0.05),
  ...fields,
})

export const exampleProjects = (chinese = false): readonly VanteloProjectWorkspace[] =>
  rows.map(([en, zh, workflowType, status, pageCount, hours], index) =>
    exampleProject({
      id: `project-${String(index).padStart(2, "0")}`,
      name: chinese ? zh : en,
      workflowType,
      status,
      pageCount,
      updatedAt: before(hours),
      createdAt: before(hours + 30),
    }),
  )
