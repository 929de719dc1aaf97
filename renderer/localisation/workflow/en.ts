/** Why a run stopped, by the code of its failure. */
export const WORKFLOW_FAILURE_MESSAGES_EN = {
  "workflow.failure.MODEL_RATE_LIMITED":
    "The model service turns requests down because there were too many. Vantelo tries again by itself a few times; saved slides are not affected.",
  "workflow.failure.MODEL_NETWORK_ERROR":
    "The connection to the model service broke. Saved slides are not affected. Check your network, then retry this step.",
  "workflow.failure.MODEL_REFUSED":
    "The model service turned the request down, or no model is set up. Saved slides are not affected. Check the model, its address and its key in the settings, then retry this step.",
  "workflow.failure.MODEL_LACKS_TOOLS":
    "The model can’t make slides: it uses no tools, or its server isn’t set up for them. What is saved stays. Choose another model in the settings, then try again.",
  "workflow.failure.MODEL_OUT_OF_CREDIT":
    "Your account at the model service has no credit or quota left. What is saved stays. Top it up there, or choose another model in the settings, then try again.",
  "workflow.failure.SESSION_DISCONNECTED":
    "The model’s session ended before this step was finished. Saved slides are not affected. Retry this step.",
  "workflow.failure.AGENT_DECLINED":
    "The agent stopped and told why. Saved slides are not affected. Change the brief, or retry this step.",
  "workflow.failure.MODEL_OUTPUT_INVALID":
    "What the model wrote for this slide was cut off before it arrived, so the slide wasn’t saved. Retry this step.",
  "workflow.failure.PAGE_REFUSED":
    "The model didn’t manage to draw this slide without faults. Saved slides are not affected. Retry this step, or choose another model in the settings.",
  "workflow.failure.WORKFLOW_STALLED":
    "This step made no progress for more than 3 minutes, and Vantelo stopped waiting. Saved slides are not affected; it tries again by itself a few times.",
  "workflow.failure.REQUIRED_CONFIRMATION_MISSING":
    "This step needs a confirmation from you. Go back, confirm, then continue.",
  "workflow.failure.REQUIRED_ASSET_MISSING":
    "Material or slides that this step needs are missing. Check the project’s files, then continue.",
  "workflow.failure.QUALITY_BLOCKED":
    "The quality check found problems that block the deck. Fix them or accept the risk, then check again.",
  "workflow.failure.EXPORT_FAILED":
    "The PowerPoint export did not finish. The last good version was not overwritten. Retry the export.",
  "workflow.failure.DECK_LOCKED":
    "This deck is locked with a password. Save a copy that opens without one, and choose that.",
  "workflow.failure.DECK_DAMAGED": "This deck is damaged, or no PowerPoint file. Choose a copy that PowerPoint opens.",
  "workflow.failure.DECK_OUTDATED":
    "This deck has the old PowerPoint format. Save it as .pptx in PowerPoint, and choose that.",
  "workflow.failure.DECK_TOO_LONG":
    "This deck has too many slides: 500 at most can be filled, and 200 be drawn anew. Choose a shorter one.",
  "workflow.failure.DECK_MISSHAPEN": "Only slides about as wide as 16:9 or 4:3 can be drawn anew. Choose another deck.",
  "workflow.failure.DECK_TOO_FULL":
    "One of the slides has more than 500 texts, too many to be drawn anew. Remove it from a copy of the deck, and choose that.",
  "workflow.failure.DISK_FULL":
    "The disk is full. Saved slides are not affected. Free some space, then retry this step.",
  "workflow.failure.RUNTIME_UNAVAILABLE":
    "The presentation service is not available right now. Check it in the settings, then retry.",
  "workflow.failure.WORKFLOW_RESUME_UNSUPPORTED":
    "This step can’t continue by itself. Saved progress is kept. Please retry it by hand.",
  "workflow.failure.ARTIFACT_DIGEST_MISMATCH":
    "The project doesn’t match its saved files. Vantelo stopped so that nothing is overwritten. Export the diagnostic logs.",
  "workflow.failure.TEMPLATE_SOURCE_INVALID":
    "The installed template lacks the rules or the reusable layout that this slide needs. Saved slides are not affected. Check the template, then retry.",
  "workflow.failure.INTERNAL_ERROR":
    "Vantelo ran into an error of its own and stopped this step. Retry it; if it happens again, export the diagnostic logs.",
  "workflow.failure.CALIBRATION_PROPOSAL_FAILED":
    "The proposal for the whole deck did not finish. The current version is unchanged. Please retry.",
  "workflow.failure.NATIVE_FILL_FAILED":
    "The new content couldn’t be written into the slides. Your own file is unchanged. Please retry.",
  "workflow.failure.CONTENT_TOO_LONG":
    "The documents are too long to be read in one go. Take one out, or bring a shorter one.",
  "workflow.failure.DOCUMENT_UNREADABLE":
    "This document couldn’t be read. It may be damaged, need a password, or hold only pictures of text. Take it out, or bring another copy.",
}

export const en = {
  ...WORKFLOW_FAILURE_MESSAGES_EN,
  "workflow.givenUp.MODEL_RATE_LIMITED":
    "The model service turns requests down because there are too many. What is saved stays. Wait a few minutes, or choose another model in the settings, then try again.",
  "workflow.givenUp.WORKFLOW_STALLED":
    "This step made no progress for more than 3 minutes, and Vantelo stopped waiting. Saved slides are not affected. Retry this step.",
}
