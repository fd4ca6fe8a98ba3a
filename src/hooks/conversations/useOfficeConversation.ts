import { readStateOf } from '@/services/foundation/readState';
import { getMobileAgentRelease1Conversation } from '@/services/mobileAgent/bridge';
import { isReadRefused } from '@/services/mobileAgent/conversations/officeConversation';
import { useIsScreenFocused } from '../useIsScreenFocused';
import { useOneAtATime } from '../useOneAtATime';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { type onForeground, useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';

/** The newest page of the conversation with the office, for a list that leads to it. A new `reason` reads it again. */
export function useOfficeConversation(reason?: string, follow?: typeof onForeground) {
  const { key } = useWorkerSession();
  const isOnline = usePhoneIsOnline();
  const read = useRead(
    key,
    async () => {
      const view = await getMobileAgentRelease1Conversation({ view: 'office', localOnly: !isOnline });
      return { view, isUnheard: isOnline && !view.remoteAvailable };
    },
    { again: `${isOnline} ${reason}`, follow, isPaused: !useIsScreenFocused() },
  );
  const { isBusy, run } = useOneAtATime();
  const { view = null, isUnheard } = read.answer ?? {};
  const hasMessages = view?.hasMore || !!view?.messages.length;
  // Only the office says that there is none.
  const answer = view?.remoteAvailable || hasMessages ? hasMessages || [] : undefined;
  return {
    view,
    state: isUnheard || read.error !== undefined ? 'error' : readStateOf({ ...read, answer }, isOnline),
    isBlocked: isReadRefused(view),
    isBusy,
    refresh: () => void run(read.refresh),
  };
}
