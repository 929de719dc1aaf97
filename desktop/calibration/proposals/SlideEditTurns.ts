import type { CalibrationScope } from "@vantelo/contracts/calibration"
import type { SlideEditAuthorizations } from "../stores/SlideEditAuthorizations.ts"
import type { LoadedSlide } from "../svg-edit/LocalSlideEditingPersistence.ts"
import type { XmlSvgEditTransformer } from "../svg-edit/XmlSvgEditTransformer.ts"
import { buildAiSlideModificationPrompt } from "./buildAiSlideModificationPrompt.ts"
import { requireElements, requireTarget } from "./slideEditScope.ts"

const validFor = 5 * 60_000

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

  requireEditable({ svg }: LoadedSlide, scope: CalibrationScope): void {
    const { elements } = this.#transformer.inspect(svg)
    requireElements(elements)
    requireTarget(scope, elements)
  }

  /** The prompt for the turn. */
  async begin({ authorizationId, proposalId, page, sessionId, scope, instruction, at }: Turn): Promise<string> {
    const { project, slide, svg, sourceDigest } = page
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
    return buildAiSlideModificationPrompt({ ...state, ...target }, authorizationId, elements, proposalId)
  }

  async withdraw(authorizationId: string): Promise<void> {
    await this.#authorizations.remove(authorizationId)
  }
}
