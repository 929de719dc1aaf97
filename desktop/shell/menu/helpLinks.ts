/** Settings of a build. An entry of the menu without an address can't be chosen. */
export interface HelpLinks {
  readonly documentation: string | undefined
  readonly supportForum: string | undefined
  readonly shareFeedback: string | undefined
  readonly reportBug: string | undefined
}

const issues: string | undefined = undefined

/** Of the issue tracker's forms. */
const issueForm = (tracker: string | undefined, template: string) =>
  tracker && `${tracker}/new?${new URLSearchParams({ template })}`

export const helpLinks: HelpLinks = {
  documentation: undefined,
  supportForum: undefined,
  shareFeedback: issueForm(issues, "feature_request.yml"),
  reportBug: issueForm(issues, "bug_report.yml"),
}
