/** Makes pictures small enough for models. */
export { type Interface, node, ResizerUnavailableError as ResizerUnavailable, Service } from "../file/image/Image.ts"
