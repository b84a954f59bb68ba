/**
 * The application object: one record through which every manager reaches the others. `core/managers.ts` names them.
 * A member is optional when a restricted application lacks it, and whoever uses it copes with that.
 */
// biome-ignore lint/suspicious/noEmptyInterface: the core extends it
export interface App {}
