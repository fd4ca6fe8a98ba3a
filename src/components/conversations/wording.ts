import { copy } from '@/i18n/copy';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';

/** Of a message that is still on its way, by the state of its queue. */
export const WAITING_LABELS: Readonly<Partial<Record<string, string>>> = {
  pending: 'Salvat pe telefon',
  processing: 'Se trimite',
  retry_waiting: 'Se retrimite automat',
};

export function previewOf({ mediaKind, body }: ConversationMessage): string {
  if (mediaKind === 'photo') return copy('Fotografie');
  return mediaKind === 'voice' ? copy('Mesaj vocal') : body;
}

export const authorPrefixOf = ({ direction }: ConversationMessage) =>
  direction === 'from_worker' ? `${copy('Tu')}: ` : '';
