/** A deck, its plan or what was made of them won't do as it is. Its user can do something about it. */
export class PlanBlocked extends Error {
  override readonly name: string = "PlanBlocked"
}
