export { inOrderOfTime } from './entries';
export { type ConversationMediaTarget, conversationMediaTarget, readConversationMediaSubject } from './mediaTarget';
export { mergeOfficeConversationMessages, type OfficeConversationSources } from './officeView';
export { mergeWorkerConversationMessages, type ThreadSources } from './thread';
export { isLocalThread, isSameSubject, isTeamThread, localThreadId, OFFICE_THREAD_ID } from './threadIds';
export type * from './types';
