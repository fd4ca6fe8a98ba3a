import type { JournalDraftState } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { hasJournalDraftEdits } from '@/services/fieldWork/workerDailyLogs/journalDraftService';

/** How the phone holds what is typed. */
export function draftHint({ value, status, error }: JournalDraftState): string {
  if (error === 'read') return 'Ciorna nu poate fi citită. Nu o înlocuim automat.';
  if (error === 'write') return 'Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.';
  if (status === 'loading') return 'Se recuperează ciorna…';
  if (status === 'saving') return 'Se salvează ciorna…';
  if (value?.submission) return 'Înregistrarea pregătită se reîncearcă folosind aceleași date.';
  return value && hasJournalDraftEdits(value)
    ? 'Ciornă salvată pe telefon · netrimisă'
    : 'Textul netrimis se păstrează pe acest telefon.';
}

/** Of a draft whose location is not in the worker's list. */
export function locationHint(isFrozen: boolean, isAuthoritative: boolean, listed: number): string {
  if (isFrozen) return 'La reîncercare păstrăm locația cererii inițiale, chiar dacă lista s-a schimbat.';
  if (!isAuthoritative) {
    return 'Locația aleasă rămâne în ciornă până se actualizează lista. Salvarea pe telefon nu confirmă acceptarea de către firmă.';
  }
  return listed === 0
    ? 'Locația din ciornă nu mai apare în repartizările tale. Cere responsabilului o locație pentru raport; textul rămâne.'
    : 'Locația din ciornă nu mai apare în repartizările tale. Alege o locație din listă; textul rămâne.';
}
