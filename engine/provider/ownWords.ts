/**
 * Pydantic tells with each fault the input that it has read there, which may be the whole request. Others repeat that in a
 * way of their own.
 */
const repeated = /(?:["']input\\*["']: ?|\{[^{}]*["']messages\\*["']: ?\[).*?(?=["'](?:loc|error)\\*["']: ?|$)/gs

/** What a service says of a request, without what it repeats of it: there, each field is named and any word may stand. */
export const ownWords = (answer: string): string => answer.replaceAll(repeated, "")
