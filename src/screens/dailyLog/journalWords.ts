import { draftTrouble } from '@/components/draftWords';
import type { JournalDraftState } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { hasJournalDraftEdits } from '@/services/fieldWork/workerDailyLogs/journalDraftService';

/** How the phone holds what is typed. */
export function draftHint({ value, ...draft }: JournalDraftState): string {
  const trouble = draftTrouble(draft);
  if (trouble) return trouble;
  if (value?.submission) return 'Înregistrarea pregătită se reîncearcă folosind aceleași date.';
  return value && hasJournalDraftEdits(value)
    ? 'Ciornă salvată pe telefon · netrimisă'
    : 'Textul netrimis se păstrează pe acest telefon.';
}

/** The site of the draft is no longer among his own. He may save it all the same: he was there when he wrote. */
export function goneSiteHint(
  { isFrozen }: { isFrozen: boolean },
  { isOnline, ownSites }: { isOnline: boolean; ownSites: readonly unknown[] },
): string {
  if (isFrozen) return 'La reîncercare păstrăm locația cererii inițiale, chiar dacă lista s-a schimbat.';
  if (!isOnline)
    return 'Locația aleasă rămâne în ciornă până se actualizează lista. Salvarea pe telefon nu confirmă acceptarea de către firmă.';
  return ownSites.length === 0
    ? 'Locația din ciornă nu mai apare în repartizările tale. Cere responsabilului o locație pentru raport; textul rămâne.'
    : 'Locația din ciornă nu mai apare în repartizările tale. Alege o locație din listă; textul rămâne.';
}
