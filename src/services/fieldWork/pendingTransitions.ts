/*
 * Picks the one transition of a task worth showing and words its label and hint. The choice
 * narrows the rows by task, then by whether others may wait behind them, then by state. The label
 * and hint read only the chosen row.
 */
import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import { mayWaitBehind, REPORT_EVENT, STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { copy } from '@/i18n/copy';

/** What waits behind ticks is told of before them. What has stopped comes first, then what is still on its way. */
export function transitionToShow(rows: readonly PendingTaskTransition[], taskId: string) {
  const ofTask = rows.filter((row) => row.taskId === taskId);
  const behind = ofTask.filter((row) => !mayWaitBehind(row));
  const own = behind.length > 0 ? behind : ofTask;
  // The order of `rows` settles ties. Of a `done` row followed by a `dead_letter` one, the second
  // is shown. When all are done the first is taken, and with no row for the task the result is
  // undefined.
  return own.find(({ state }) => state === 'dead_letter') ?? own.find(({ state }) => state !== 'done') ?? own[0];
}

/**
 * The state is tested before the event type, so the type matters only while the row still waits.
 */
export function taskPendingLabel({ state, eventType }: Pick<PendingTaskTransition, 'state' | 'eventType'>): string {
  if (state === 'done') return copy('Confirmat de server');
  if (state === 'dead_letter') return copy('Acțiune neconfirmată');
  if (eventType === STEPS_EVENT) return copy('Pași salvați pe telefon');
  return copy(eventType === REPORT_EVENT ? 'Raport salvat pe telefon' : 'Acțiune salvată pe telefon');
}

export function taskPendingHint({ state }: Pick<PendingTaskTransition, 'state'>): string {
  if (state === 'dead_letter') return copy('Nu se retrimite automat. Contactează responsabilul.');
  return copy(state === 'done' ? 'Actualizăm starea lucrării.' : 'Așteaptă confirmarea serverului.');
}
