import { RESTORE_HOLD_MESSAGE } from '@/services/timeTracking/manualRescue';
import type { CheckInResult } from '@/services/timeTracking/timeTrackingService/types';

/** For whatever broke off: nobody knows whether the visit is recorded. */
export const NOT_CONFIRMED =
  'Starea înregistrării nu este confirmată. Verifică istoricul înainte de a încerca din nou.';

const CHANGED = 'Starea pontajului sau contul s-a schimbat. Verifică istoricul înainte de a continua.';

/** The codes with which the phone's core, or whoever asks it, refuses a check-in or check-out. */
const WORDS: Readonly<Record<string, string>> = {
  restore_hold: RESTORE_HOLD_MESSAGE,
  recovery_hold: RESTORE_HOLD_MESSAGE,
  session_already_open: 'Ești încă în tură în altă parte. Încheie mai întâi tura aceea.',
  no_active_session: 'Nu ești pontat',
  native_manual_action_in_progress: 'Telefonul verifică încă acțiunea dinainte. Încearcă din nou peste câteva secunde.',
  stale_auth_worker_mismatch: CHANGED,
  stale_auth_company_mismatch: CHANGED,
  'No worker ID available': CHANGED,
  'Missing workerId or projectId': CHANGED,
};

const CODE = /^\S+$|^Native manual check-/;

/** A refusal as the worker reads it. Some come in words; a code that nobody has put into words says nothing to him. */
export function explainRefusal({ error = '', errorCode }: CheckInResult, otherwise: string): string {
  if (WORDS[error]) return WORDS[error];
  if (errorCode === 'native_core_failed') return NOT_CONFIRMED;
  return error === '' || CODE.test(error) ? otherwise : error;
}
