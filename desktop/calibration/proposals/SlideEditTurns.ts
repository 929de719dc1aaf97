import type { CalibrationScope } from "@vantelo/contracts/calibration"
import type { SlideEditAuthorizations } from "../stores/SlideEditAuthorizations.ts"
import { pageRules, requireUnlocked } from "../svg-edit/allowedChanges.ts"
import type { LoadedSlide } from "../svg-edit/LocalSlideEditingPersistence.ts"
import type { XmlSvgEditTransformer } from "../svg-edit/XmlSvgEditTransformer.ts"
import { buildAiSlideModificationPrompt } from "./buildAiSlideModificationPrompt.ts"
import { requireElements, requireTarget } from "./slideEditScope.ts"

/** In milliseconds. A slow model takes as long as it takes: its turn has limits of its own, and the next one a new permission. */
const validFor = 24 * 60 * 60_000

interface Turn {
  readonly authorizationId: string
  readonly proposalId: string
  readonly page: LoadedSlide
  readonly sessionId: string
  readonly scope: CalibrationScope
  readonly instruction: string
  readonly at: string
}

export const requireSession = ({ project }: LoadedSlide, sessionId: string): void => {
  if (sessionId.trim() === "" || project.sessionId !== sessionId) {
    throw new Error("Tessaret Session is not bound to this Vantelo project")
  }
}

/** Prepares the agent's turns: each has its own permission, for the page as it is now. */
export class SlideEditTurns {
  readonly #authorizations: SlideEditAuthorizations
  readonly #transformer: XmlSvgEditTransformer

  constructor(authorizations: SlideEditAuthorizations, transformer: XmlSvgEditTransformer) {
    this.#authorizations = authorizations
    this.#transformer = transformer
  }

  requireEditable({ project, svg, isLocked }: LoadedSlide, scope: CalibrationScope): void {
    requireUnlocked(pageRules(project, isLocked))
    const { elements } = this.#transformer.inspect(svg)
    requireElements(elements)
    requireTarget(scope, elements)
  }

  isEditable(page: LoadedSlide): boolean {
    return !page.isLocked && this.#transformer.inspect(page.svg).elements.length > 0
  }

  /** The prompt for the turn. */
  async begin({ authorizationId, proposalId, page, sessionId, scope, instruction, at }: Turn): Promise<string> {
    const { project, slide, svg, sourceDigest, isLocked } = page
    const { elements } = this.#transformer.inspect(svg)
    const state = { slideId: slide.id, projectRevision: project.statusRevision, sourceDigest, instruction }
    await this.#authorizations.create({
      id: authorizationId,
      projectId: project.id,
      sessionId,
      ...state,
      expiresAt: new Date(Date.parse(at) + validFor).toISOString(),
    })
    const target = scope.kind === "ELEMENT" ? { elementId: scope.elementId } : {}
    const { keepsWords } = pageRules(project, isLocked)
    return buildAiSlideModificationPrompt({ ...state, ...target, keepsWords }, authorizationId, elements, proposalId)
  }

  async withdraw(authorizationId: string): Promise<void> {
    await this.#authorizations.remove(authorizationId)
  }
}
