/** The door through which screens, background work and other services reach the agent. */

export { reminderTaskId, taskNoticeWords } from '../adapters/presentation';
export { createMobileFieldOperationId } from '../fieldActionIdentity';
export { createWorkerReplyClientMessageId } from '../ids';
export type * from '../runtime/hostTypes';
export type { MobileAgentSession } from '../runtime/transport';
export { getRelease1Session } from '../session';
export { type MobileAgentWire, productionWire } from '../wire/wire';
export * from './conversations';
export * from './documents';
export * from './fieldWork';
export * from './host';
export * from './media';
export * from './messages';
