type Answer<Data> =
  | { readonly ok: true; readonly data: Data }
  | { readonly ok: false; readonly error: { readonly code: string } }

/** The data of an answer, or its error code as an error. */
export const requireData = async <Data>(question: Promise<Answer<Data>>): Promise<Data> => {
  const answer = await question
  if (!answer.ok) throw new Error(answer.error.code)
  return answer.data
}

/** The same for pages that treat every failure alike: nothing when there is no data. */
export const dataOf = async <Data>(question: Promise<Answer<Data>>): Promise<Data | undefined> => {
  try {
    return await requireData(question)
  } catch {
    return undefined
  }
}

/** The code with which `requireData` has failed, or nothing for a failure without one. */
export const codeOf = (failure: unknown): string => (failure instanceof Error ? failure.message : "")
