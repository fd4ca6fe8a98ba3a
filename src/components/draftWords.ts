import type { DraftState } from '@/services/foundation/drafts/openDraft';

/** How the phone holds a draft that is not safely stored. */
export function draftTrouble({ status, error }: Pick<DraftState<unknown>, 'status' | 'error'>): string | null {
  if (error === 'read') return 'Ciorna nu poate fi citită. Nu o înlocuim automat.';
  if (error === 'write') return 'Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.';
  if (status === 'loading') return 'Se recuperează ciorna…';
  return status === 'saving' ? 'Se salvează ciorna…' : null;
}
