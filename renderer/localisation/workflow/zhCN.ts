import type { en } from "./en.ts"

export const WORKFLOW_FAILURE_MESSAGES_ZH_CN = {
  "workflow.failure.MODEL_RATE_LIMITED": "模型服务请求过于频繁，Vantelo 将有限次自动重试；已保存页面不受影响。",
  "workflow.failure.MODEL_NETWORK_ERROR": "模型服务连接中断，已保存页面不受影响。请检查网络后重试当前步骤。",
  "workflow.failure.MODEL_REFUSED":
    "模型服务拒绝了请求，或尚未配置模型；已保存页面不受影响。请在设置中检查模型、地址和密钥，然后重试当前步骤。",
  "workflow.failure.MODEL_LACKS_TOOLS":
    "模型无法制作页面：它不支持工具调用，或其服务未开启该功能。已保存的内容不受影响。请在设置中换用其他模型，然后重试。",
  "workflow.failure.MODEL_OUT_OF_CREDIT":
    "模型服务账户的余额或额度已用完，已保存的内容不受影响。请充值，或在设置中换用其他模型，然后重试。",
  "workflow.failure.SESSION_DISCONNECTED": "模型会话在完成当前步骤前结束，已保存页面不受影响。请重试当前步骤。",
  "workflow.failure.AGENT_DECLINED": "智能体已停止并说明了原因，已保存页面不受影响。请修改需求说明，或重试当前步骤。",
  "workflow.failure.MODEL_OUTPUT_INVALID": "模型生成的页面数据在提交前被截断，尚未保存当前页。请重试当前步骤。",
  "workflow.failure.PAGE_REFUSED":
    "模型未能画出合格的当前页，已保存页面不受影响。请重试当前步骤，或在设置中换用其他模型。",
  "workflow.failure.WORKFLOW_STALLED":
    "当前步骤超过 3 分钟没有产生新进展，Vantelo 已停止等待；已保存页面不受影响，将有限次自动重试。",
  "workflow.failure.REQUIRED_CONFIRMATION_MISSING": "当前步骤缺少必要确认，请返回确认内容后继续。",
  "workflow.failure.REQUIRED_ASSET_MISSING": "当前步骤所需材料或页面不存在，请检查项目文件后继续。",
  "workflow.failure.QUALITY_BLOCKED": "质检发现阻塞问题，请修复或确认风险后重新质检。",
  "workflow.failure.EXPORT_FAILED": "PPTX 导出未完成，上一个成功版本未被覆盖。请重试导出。",
  "workflow.failure.DECK_LOCKED": "这份演示文稿有密码保护。请另存一份无需密码的副本，再选择它。",
  "workflow.failure.DECK_DAMAGED": "这份演示文稿已损坏，或不是 PowerPoint 文件。请选择 PowerPoint 能打开的副本。",
  "workflow.failure.DECK_OUTDATED": "这份演示文稿是旧版 PowerPoint 格式。请在 PowerPoint 中另存为 .pptx，再选择它。",
  "workflow.failure.DECK_TOO_LONG": "这份演示文稿页数太多：填入内容最多 500 页，重新绘制最多 200 页。请换一份较短的。",
  "workflow.failure.DECK_MISSHAPEN": "只能重新绘制接近 16:9 或 4:3 的页面。请换一份演示文稿。",
  "workflow.failure.DECK_TOO_FULL": "其中一页的文字超过 500 处，无法重新绘制。请另存一份不含该页的副本，再选择它。",
  "workflow.failure.DISK_FULL": "磁盘空间已满，已保存页面不受影响。请释放一些空间，然后重试当前步骤。",
  "workflow.failure.RUNTIME_UNAVAILABLE": "演示生成服务暂不可用，请前往设置检查后重试。",
  "workflow.failure.WORKFLOW_RESUME_UNSUPPORTED": "当前步骤无法自动恢复，已保存进度仍保留。请手动重试。",
  "workflow.failure.ARTIFACT_DIGEST_MISMATCH": "项目状态与已保存产物不一致，为避免覆盖数据已停止恢复。请导出诊断日志。",
  "workflow.failure.TEMPLATE_SOURCE_INVALID":
    "已安装模板缺少本页所需的规范或可复用构图，已保存页面不受影响。请检查模板后重试。",
  "workflow.failure.INTERNAL_ERROR": "Vantelo 遇到内部错误，已停止当前步骤。请重试；如问题持续，请导出诊断日志。",
  "workflow.failure.CALIBRATION_PROPOSAL_FAILED": "整稿调整方案未完成，当前版本未改变。请重试。",
  "workflow.failure.NATIVE_FILL_FAILED": "新内容没有写入页面，你的原文件未受影响。请重试。",
  "workflow.failure.CONTENT_TOO_LONG": "资料太长，无法一次读完。请移除一份，或换成较短的资料。",
  "workflow.failure.DOCUMENT_UNREADABLE":
    "这份资料无法读取：可能已损坏、需要密码，或只有文字图片。请移除它，或换一份副本。",
}

export const zhCN: Readonly<Record<keyof typeof en, string>> = {
  ...WORKFLOW_FAILURE_MESSAGES_ZH_CN,
  "workflow.givenUp.MODEL_RATE_LIMITED":
    "模型服务请求过多，暂时无法处理；已保存的内容不受影响。请稍等几分钟，或在设置中换用其他模型，然后重试。",
  "workflow.givenUp.WORKFLOW_STALLED":
    "当前步骤超过 3 分钟没有产生新进展，Vantelo 已停止等待；已保存页面不受影响。请重试当前步骤。",
}
