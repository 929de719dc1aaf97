import type { ProductDatabase } from "./ProductDatabase.ts"

/** What all stores have in common: the one connection of their process. */
export abstract class DatabaseStore {
  protected readonly database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.database = database
  }
}
