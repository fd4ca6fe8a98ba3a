import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';

export const STEPS_EVENT = 'steps_submitted_v1';

/** What has stopped comes first, then what is still on its way. */
export function transitionToShow(rows: readonly PendingTaskTransition[], taskId: string) {
  const own = rows.filter((row) => row.taskId === taskId);
  return own.find(({ state }) => state === 'dead_letter') ?? own.find(({ state }) => state !== 'done') ?? own[0];
}

export function taskPendingLabel({ state, eventType }: Pick<PendingTaskTransition, 'state' | 'eventType'>): string {
  if (state === 'done') return copy('Confirmat de server');
  if (state === 'dead_letter') return copy('Acțiune neconfirmată');
  if (eventType === STEPS_EVENT) return copy('Pași salvați pe telefon');
  return copy(eventType === 'completion_submitted' ? 'Raport salvat pe telefon' : 'Acțiune salvată pe telefon');
}

export function taskPendingHint({ state }: Pick<PendingTaskTransition, 'state'>): string {
  if (state === 'dead_letter') return copy('Nu se retrimite automat. Contactează responsabilul.');
  return copy(state === 'done' ? 'Actualizăm starea lucrării.' : 'Așteaptă confirmarea serverului.');
}
