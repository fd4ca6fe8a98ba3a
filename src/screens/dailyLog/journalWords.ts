import type { JournalDraftState } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { journalDraftService } from '@/services/fieldWork/workerDailyLogs/journalDraftService';

/** How the phone holds what is typed. */
export function draftHint({ value, status, error }: JournalDraftState): string {
  if (error === 'read') return 'Ciorna nu poate fi citită. Nu o înlocuim automat.';
  if (error === 'write') return 'Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.';
  if (status === 'loading') return 'Se recuperează ciorna…';
  if (status === 'saving') return 'Se salvează ciorna…';
  if (value?.submission) return 'Înregistrarea pregătită se reîncearcă folosind aceleași date.';
  return value && journalDraftService.hasContent?.(value)
    ? 'Ciornă salvată pe telefon · netrimisă'
    : 'Textul netrimis se păstrează pe acest telefon.';
}
