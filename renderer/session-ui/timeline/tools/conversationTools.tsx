import { For, Show, untrack } from "solid-js"
import { Checkbox } from "../../kit/Checkbox.tsx"
import { useI18n } from "../../kit/I18n.tsx"
import { TextShimmer } from "../../kit/TextShimmer.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { isPending } from "../parts/isPending.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { listIn, textIn } from "./inputFields.ts"

interface Todo {
  readonly content: string
  readonly status: string
}

function TodoWriteTool(props: ToolRendererProps) {
  const { t } = useI18n()
  const todos = () => {
    const { metadata, input } = props
    return listIn(Array.isArray(metadata["todos"]) ? metadata["todos"] : input["todos"]) as readonly Todo[]
  }
  // Only "completed" counts: with two of three completed the subtitle reads 2/3.
  const done = () => todos().filter(({ status }) => status === "completed").length
  return (
    <BasicTool
      {...props}
      defaultOpen
      trigger={{
        title: t("ui.tool.todos"),
        subtitle: todos().length > 0 ? `${done()}/${todos().length}` : "",
      }}
    >
      <Show when={todos().length > 0}>
        <div data-component="todos">
          <For each={todos()}>
            {({ content, status }) => (
              <Checkbox readOnly checked={status === "completed"}>
                <span
                  data-slot="message-part-todo-content"
                  data-completed={status === "completed" ? "completed" : undefined}
                >
                  {content}
                </span>
              </Checkbox>
            )}
          </For>
        </div>
      </Show>
    </BasicTool>
  )
}

interface AskedQuestion {
  readonly question: string
}

function QuestionTool(props: ToolRendererProps) {
  const { t } = useI18n()
  const questions = () => listIn(props.input["questions"]) as readonly AskedQuestion[]
  // One entry for each question, in the same order, and each entry is itself a list.
  const answers = () => listIn(props.metadata["answers"])
  const isAnswered = () => answers().length > 0
  // Empty without questions. Unanswered ones are counted with the word for one or for several, and
  // once there are answers the translation places the count itself.
  const subtitle = () => {
    const count = questions().length
    if (count === 0) return ""
    if (isAnswered()) return t("ui.question.subtitle.answered", { count })
    return `${count} ${t(count === 1 ? "ui.common.question.one" : "ui.common.question.other")}`
  }
  // Choices "A" and "B" become "A, B". A missing or empty entry gives the text for no answer.
  const answerTo = (index: number) => listIn(answers()[index]).join(", ") || t("ui.question.answer.none")
  // Untracked, so only a question that was answered before mounting starts open; answers that come
  // later do not change this default.
  return (
    <BasicTool
      {...props}
      defaultOpen={untrack(isAnswered)}
      trigger={{ title: t("ui.tool.questions"), subtitle: subtitle() }}
    >
      <Show when={isAnswered()}>
        <div data-component="question-answers">
          <For each={questions()}>
            {({ question }, index) => (
              <div data-slot="question-answer-item">
                <div data-slot="question-text">{question}</div>
                <div data-slot="answer-text">{answerTo(index())}</div>
              </div>
            )}
          </For>
        </div>
      </Show>
    </BasicTool>
  )
}

/**
 * Shows the skill's name, or a general title as long as the input has none. There is nothing to
 * open.
 */
function SkillTool(props: ToolRendererProps) {
  const { t } = useI18n()
  return (
    <BasicTool
      status={props.status}
      hideDetails
      trigger={
        <div data-slot="basic-tool-tool-info-structured">
          <div data-slot="basic-tool-tool-info-main">
            <span data-slot="basic-tool-tool-title" class="capitalize agent-title">
              <TextShimmer text={textIn(props.input["name"]) || t("ui.tool.skill")} active={isPending(props.status)} />
            </span>
          </div>
        </div>
      }
    />
  )
}

ToolRegistry.register({ name: "todowrite", render: TodoWriteTool })
ToolRegistry.register({ name: "question", render: QuestionTool })
ToolRegistry.register({ name: "skill", render: SkillTool })
