/**
 * The application object: one record through which every manager reaches the others. `core/managers.ts` names them.
 * What else belongs to it, whoever sets it adds:
 *
 *     declare module '../../common/app.ts' {
 *       interface App {
 *         restarting?: boolean
 *       }
 *     }
 *
 * A member is optional when a restricted application lacks it, and whoever uses it copes with that.
 */
// biome-ignore lint/suspicious/noEmptyInterface: the core extends it
export interface App {}
