/**
 * The application object: one record through which every manager reaches the others.
 *
 * Each manager adds its own member, beside its class:
 *
 *     declare module '../../common/app.ts' {
 *       interface App {
 *         chats: ChatManager
 *       }
 *     }
 *
 * A member is optional when a restricted application lacks it, and whoever uses it copes with that.
 */
// biome-ignore lint/suspicious/noEmptyInterface: managers extend it
export interface App {}
