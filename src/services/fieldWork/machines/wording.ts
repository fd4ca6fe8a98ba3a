/*
 * Turns machine data and failures of machine calls into Romanian text. The deadline, holder and
 * state functions return text that `copy` has already looked up, while a known refusal comes back
 * as the plain text from `REFUSALS`. Failures are first reduced to a code and a reason, and both
 * the wording and the question of lost access rest on that same reason.
 */
import { copy } from '@/i18n/copy';
import { failureCode, saysSessionEnded, wasJudged } from '@/services/foundation/callFailure';
import { refusalReason } from '@/services/foundation/refusalReason';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import type { OfficeMoment } from '@/utils/time';
import { formatWorkerDate } from '@/utils/workerDate';
import { refusedCaption } from '../outboxWords';
import type { MachineDeadline, SiteMachineRow } from './siteMachines';

const DAY_MS = 86_400_000;
const WARNED_DAYS = 7;
const DEADLINE_KINDS = ['service', 'itp', 'insurance', 'iscir', 'inspection'];

export const MACHINE_DAY = { day: 'numeric', month: 'short' } as const;
export const NO_ACCESS = 'Nu mai ai acces la acest utilaj de pe telefon.';

/**
 * Narrows data of unknown shape. It is stricter than `kindWords`, which still finds words for a
 * kind that this refuses.
 */
export function isDeadline(value: unknown): value is MachineDeadline {
  return isRecord(value) && DEADLINE_KINDS.includes(value.kind as string) && typeof value.dueAt === 'number';
}

function kindWords(kind: string): string {
  if (kind === 'itp' || kind === 'iscir') return kind.toUpperCase();
  if (kind === 'insurance') return copy('Asigurare');
  return copy(kind === 'inspection' ? 'Verificare periodică' : 'Revizie');
}

export function deadlineWords(
  deadline: MachineDeadline | null | undefined,
  now: OfficeMoment,
): { text: string; late: boolean } | null {
  if (!deadline) return null;
  // Floor, not truncation: an hour overdue gives -1, where truncating would give 0 and hide that
  // it has passed.
  const daysLeft = Math.floor((deadline.dueAt - now) / DAY_MS);
  const words = { kind: kindWords(deadline.kind), day: formatWorkerDate(deadline.dueAt, MACHINE_DAY) };
  const text = copy(daysLeft < 0 ? '{{kind}} depășit din {{day}}' : '{{kind}} pe {{day}}', words);
  // Overdue ones are late too, since a negative count is below the limit. 7 days and 23 hours
  // still counts as 7.
  return { text, late: daysLeft <= WARNED_DAYS };
}

export const machineTitle = ({ name, code }: { name: string; code?: string }) => (code ? `${name} · ${code}` : name);

/**
 * Takes an unchecked record, so each field is tested before use. Null means there is nothing
 * reliable to say of the holder. `heldByYou` is tested before the name, so the worker reads that
 * it is with him and not his own name.
 */
export function machineHolderWords({ custodyState, heldByYou, holderName, projectName }: PlainRecord): string | null {
  if (custodyState === 'unassigned') return typeof projectName === 'string' ? copy('Nepredat cuiva') : null;
  if (custodyState !== 'held') return null;
  if (heldByYou === true) return copy('La tine');
  return typeof holderName === 'string' && holderName ? copy('La {{name}}', { name: holderName }) : null;
}

/**
 * The order decides: lost hides broken, and broken hides plain custody. An empty name counts as
 * none.
 */
export function machineStateWords({ custody, broken, holderName: name }: SiteMachineRow): string {
  if (custody === 'lost') {
    return copy('Pierdut · ultima dată la {{name}}', { name: name || copy('cineva de pe șantier') });
  }
  if (broken) return name ? copy('Defect · la {{name}}', { name }) : copy('Defect');
  return custody === 'held' && name ? copy('La {{name}}', { name }) : copy('Pe șantier, nepredat cuiva');
}

/**
 * Keys are searched for as parts of a longer text, in this order. `site_machine_project_changed`
 * contains `changed`, so the specific keys must stay above the general ones.
 */
const REFUSALS = {
  site_machine_return_note_conflict:
    'Există deja o cerere de retur cu alte detalii. Cererea ta este păstrată pe telefon; verifică detaliile cu biroul.',
  site_machine_project_changed:
    'Utilajul este pe alt șantier. Cererea originală este păstrată și nu a fost trimisă acolo.',
  changed: 'Utilajul s-a schimbat. Cererea originală rămâne păstrată; nu am creat o altă operație.',
  access: NO_ACCESS,
};

/**
 * An ended session is asked about first, so it reads as lost access whatever reason the error
 * would otherwise give.
 */
const reasonOf = (error: unknown) => (saysSessionEnded(error) ? 'access' : refusalReason(error));

export const tellsOfLostAccess = (error: unknown) => reasonOf(error) === 'access';

/** A Romanian text, to be looked up where it is shown. */
export function errorWords(error: unknown): string {
  // Both are needed: `equipment_revision_stale` matches no key by itself and gets its text through
  // the reason `changed`, while the specific texts are found by their code.
  const said = `${failureCode(error)} ${reasonOf(error)}`;
  const known = Object.entries(REFUSALS).find(([reason]) => said.includes(reason));
  if (known) return known[1];
  // Reached only when no known refusal matched. Without a judgement from the server the outcome is
  // open, so the text must not say refused.
  if (!wasJudged(error)) return 'Nu avem încă confirmarea. Reîncearcă aceeași cerere; datele ei sunt păstrate.';
  return refusedCaption({ lastErrorCode: said }, 'request');
}
