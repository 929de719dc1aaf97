/** The project, its plan or its files have changed since somebody read them, who has to look again. */
export class StaleRevision extends Error {
  override readonly name = "StaleRevision"
}
