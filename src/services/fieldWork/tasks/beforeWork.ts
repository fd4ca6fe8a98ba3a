/*
 * Turns what is known of a task before work begins into short lines for the worker: when it is
 * planned, which risks and equipment it has, and how far its saved steps have come. The planned
 * line, the risk line and the check whether there is anything to show work from a task context
 * handed in. The steps line works apart from them, from the steps view, an error and the unsaved
 * flag. Nothing here reads storage or keeps state.
 */
import { copy } from '@/i18n/copy';
import { formatWorkerDate } from '@/utils/workerDate';
import type { TaskFieldContext } from './taskContext';
import type { TaskStepsView } from './taskSteps';

/** A planned day is stored as its midnight in UTC; its noon falls on the same day wherever the phone is. */
export const noonOfPlannedDay = (plannedStartDay: number) => plannedStartDay + 43_200_000;

export const dayAndMonth = (time: number, locale: string) =>
  formatWorkerDate(time, { day: 'numeric', month: 'long' }, locale);

export function lucrarePlannedLine({ plannedStartDay, plannedDays }: TaskFieldContext, locale: string): string | null {
  // Compared with null and not by truth, since a stored day of 0 is a valid number.
  if (plannedStartDay === null) return null;
  const day = dayAndMonth(noonOfPlannedDay(plannedStartDay), locale);
  // An unknown length reads like a single day; a length of 3 gives "din … , 3 zile".
  return plannedDays !== null && plannedDays > 1
    ? copy('Planificată din {{day}}, {{days}} zile.', { day, days: plannedDays })
    : copy('Planificată pe {{day}}.', { day });
}

export function lucrareRiskLine({ hazards, requiredEip }: NonNullable<TaskFieldContext['ssm']>): string {
  const risk =
    hazards.length > 0
      ? copy('Lucrare cu risc SSM: {{risks}}.', { risks: hazards.join(', ') })
      : copy('Lucrare cu risc SSM.');
  return requiredEip.length > 0 ? `${risk} ${copy('Echipament: {{eip}}.', { eip: requiredEip.join(', ') })}` : risk;
}

export function lucrareHasBeforeWork(context: TaskFieldContext | null): boolean {
  return !!context && (context.plannedStartDay !== null || !!(context.waitsFor || context.ssm || context.steps));
}

const INFORMATION = 'information-circle-outline';
const PHASE_LINES = {
  loading: { text: 'Verificăm pașii salvați…', icon: INFORMATION },
  pending: { text: 'Pași salvați pe telefon', icon: 'phone-portrait-outline' },
  received: { text: 'Pași primiți de firmă', icon: 'cloud-done-outline' },
  changed: { text: 'Lista s-a schimbat. Verifică și salvează din nou.', icon: INFORMATION },
  attention: {
    text: 'Bife păstrate, dar neconfirmate. Actualizează lista sau contactează responsabilul.',
    icon: INFORMATION,
  },
  unavailable: {
    text: 'Lista pașilor nu este disponibilă. Încearcă actualizarea când ai internet.',
    icon: INFORMATION,
  },
  cached: { text: 'Ultima listă primită', icon: 'phone-portrait-outline' },
  ready: { text: 'Actualizează lista înainte de a salva pașii.', icon: INFORMATION },
  none: null,
} as const;

export function stepsStatusLine(view: TaskStepsView | undefined, error: string | null | undefined, isUnsaved: boolean) {
  // The first match wins: an error hides the phase, and unsaved ticks hide it too, except for
  // "changed", whose own text already asks to check and save again.
  if (error) return { text: error, icon: 'alert-circle-outline' } as const;
  if (isUnsaved && view?.phase !== 'changed') return { text: 'Bife nesalvate', icon: 'create-outline' } as const;
  // A "ready" list with a binding needs no line; without one it falls through to the text that
  // asks for an update.
  return !view || (view.phase === 'ready' && view.steps?.binding) ? null : PHASE_LINES[view.phase];
}
