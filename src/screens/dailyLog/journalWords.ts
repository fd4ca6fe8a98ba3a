import { draftTrouble } from '@/components/draftWords';
import type { JournalDraftState } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { journalDraftService } from '@/services/fieldWork/workerDailyLogs/journalDraftService';

/** How the phone holds what is typed. */
export function draftHint({ value, ...draft }: JournalDraftState): string {
  const trouble = draftTrouble(draft);
  if (trouble) return trouble;
  if (value?.submission) return 'Înregistrarea pregătită se reîncearcă folosind aceleași date.';
  return value && journalDraftService.hasContent?.(value)
    ? 'Ciornă salvată pe telefon · netrimisă'
    : 'Textul netrimis se păstrează pe acest telefon.';
}
