/*
 * Puts a machine's state and a waiting command into words for the chief. The functions only read
 * what they are given and pass their fixed phrases through copy for translation. A missing name or
 * task gets a substitute phrase, so a command can still be described when the machine or the task
 * list is not at hand.
 */
import { copy } from '@/i18n/copy';
import type { SiteMachineCommand } from '@/services/fieldWork/machines/command';
import type { SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { MACHINE_DAY } from '@/services/fieldWork/machines/wording';
import { finiteOrNull, textOrNull } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';

export type SiteTask = { id: string; title: string };

const DAY_AND_TIME = { ...MACHINE_DAY, hour: '2-digit', minute: '2-digit' } as const;

/**
 * Bloc held by Ana reads "Pe Bloc · La Ana" in Romanian. A holder is named only while the state is
 * held.
 */
export function placeWords({ projectName: site, custody: { state, holderName: name } }: SiteMachine): string {
  const withoutHolder = copy(state === 'lost' ? 'Pierdut' : 'Nepredat cuiva');
  return `${copy('Pe {{site}}', { site })} · ${state === 'held' && name ? copy('La {{name}}', { name }) : withoutHolder}`;
}

export function handoverWords({ fromName, toName }: NonNullable<SiteMachine['pendingHandover']>): string {
  return copy('Predare în așteptare: de la {{from}} la {{to}}. O semnează amândoi pe telefon.', {
    from: fromName ?? '·',
    to: toName ?? copy('birou'),
  });
}

export function returnWords({ byName, requestedAt }: NonNullable<SiteMachine['returnRequest']>): string {
  return copy('{{name}} a spus pe {{day}} că nu mai e nevoie de el aici. Biroul îl ia sau îl trimite pe alt șantier.', {
    name: byName,
    day: formatWorkerDate(requestedAt, DAY_AND_TIME),
  });
}

/** What a waiting command says, a line each. */
export function commandLines(
  { payload }: SiteMachineCommand,
  machine: SiteMachine | null,
  tasks: readonly SiteTask[],
): string[] {
  const { hoursUsed, fuelUsed, verdict, toWorkerId, taskId } = payload;
  // This is worked out for each command, but shown only where the payload has a toWorkerId. With
  // no machine read, the substitute phrase stands in.
  const recipient =
    machine?.siteWorkers.find(({ workerId }) => workerId === toWorkerId)?.name ??
    copy('Persoana aleasă nu mai apare în lista șantierului.');
  // An inspection carries its time as inspectedAt, while the other doors that send a time use
  // occurredAt.
  const at = finiteOrNull(payload.occurredAt ?? payload.inspectedAt);
  const lines = [
    hoursUsed && `${copy('Ore')}: ${hoursUsed}`,
    fuelUsed && `${copy('Litri')}: ${fuelUsed}`,
    verdict && copy(verdict === 'functional' ? 'Funcțional' : 'Defect'),
    toWorkerId && `${copy('Predă altcuiva')}: ${recipient}`,
    taskId && (tasks.find(({ id }) => id === taskId)?.title ?? copy('Lucrarea aleasă în cererea originală')),
    at && copy('Înregistrat la {{time}}', { time: formatWorkerDate(at, { ...DAY_AND_TIME, year: 'numeric' }) }),
    payload.notes ?? payload.note ?? payload.reason,
  ];
  // Parts that do not apply are falsy here; each becomes an empty array, which flatMap drops, so
  // no blank lines remain.
  return lines.flatMap((line) => textOrNull(line) || []);
}
