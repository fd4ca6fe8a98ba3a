import { BLANKED_BODY } from '@/database/mobileAgentV1/constants';
import { copy } from '@/i18n/copy';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';

/** Of a message that is still on its way, by the state of its queue. */
export const WAITING_LABELS: Readonly<Partial<Record<string, string>>> = {
  pending: 'Salvat pe telefon',
  processing: 'Se trimite',
  retry_waiting: 'Se retrimite automat',
};

/** Where the phone has forgotten what was written, the words are the system's. */
export const wordsOf = ({ body }: ConversationMessage) => (body === BLANKED_BODY ? copy(body) : body);

export function previewOf(message: ConversationMessage): string {
  if (message.mediaKind === 'photo') return copy('Fotografie');
  return message.mediaKind === 'voice' ? copy('Mesaj vocal') : wordsOf(message);
}

export const authorPrefixOf = ({ direction }: ConversationMessage) =>
  direction === 'from_worker' ? `${copy('Tu')}: ` : '';
