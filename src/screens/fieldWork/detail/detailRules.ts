/*
 * Holds the rules of the detail page as plain functions and tables, without state: which payload
 * values become rows, which icons go with them, what a worker can do next with a task, and what he
 * may do with an issue. The components call these with a snapshot or a payload and draw the
 * result. Romanian labels also serve as lookup keys between the tables, so one wording has to
 * match in several places.
 */
import type { IconName } from '@/components/Icon';
import type { FieldSubjectType } from '@/database/mobileAgentV1';
import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { copy } from '@/i18n/copy';
import {
  equipmentCategoryWords,
  equipmentCustodyWords,
  equipmentDefectWords,
  equipmentVerdictWords,
  fieldSubjectStatus,
  type ShownSubject,
  taskBlockCause,
} from '@/services/fieldWork/fieldSubjects';
import { ISSUE_CATEGORY_CAPTIONS, ISSUE_SEVERITY_CAPTIONS } from '@/services/fieldWork/issues/draft';
import { type PlainRecord, toText } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';

const PRIORITIES = { low: 'Scăzută', medium: 'Normală', high: 'Ridicată', urgent: 'Urgentă' };
/**
 * Labels whose numeric values are moments in time. They must be spelled exactly as in ROWS; a
 * numeric value under any other label, such as 'Ore declarate', is shown as a plain number.
 */
const DATED = ['Termen', 'Expiră', 'Inspectat la', 'Ultima utilizare'];
const DATE_AND_TIME = { day: 'numeric', month: 'short', year: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

/**
 * A value that is not text gives null, and its row is dropped later. A known word gives its
 * caption: 'high' becomes 'Ridicată'. An unknown word gives the fallback if there is one,
 * otherwise the word itself, so 'other' stays 'other' as a priority but becomes 'Necunoscută' as a
 * severity. Object.hasOwn keeps inherited names such as 'constructor' from counting as captions.
 */
function captionIn(captions: Readonly<Record<string, string>>, word: unknown, unknown?: string): string | null {
  if (typeof word !== 'string') return null;
  return copy(Object.hasOwn(captions, word) ? captions[word]! : (unknown ?? word));
}

/**
 * The order of the pairs is the order on the page. A label is also the React key, the key for its
 * icon and, for dates, the entry in DATED, so changing one means changing those places too. A site
 * has no rows.
 */
const ROWS: Record<FieldSubjectType, (payload: PlainRecord) => [label: string, value: unknown][]> = {
  task: (task) => [
    ['Prioritate', captionIn(PRIORITIES, task.priority)],
    ['Termen', task.dueDate],
    ['Loc', task.location],
    ['Motiv blocare', task.blockReason],
  ],
  // 'Blochează munca' gets a value only for exactly true; otherwise it is null and the row
  // disappears instead of saying no.
  issue: (issue) => [
    ['Severitate', captionIn(ISSUE_SEVERITY_CAPTIONS, issue.severity, 'Necunoscută')],
    ['Categorie', captionIn(ISSUE_CATEGORY_CAPTIONS, issue.category, 'Altele')],
    ['Loc', issue.location],
    ['Blochează munca', issue.blocksWork === true ? copy('Da') : null],
    ['Se ocupă', issue.ownerLabel],
    ['Rezolvare', issue.resolutionNotes],
  ],
  equipment: (machine) => [
    ['Cod', machine.code],
    ['Categorie', equipmentCategoryWords(machine.category)],
    ['Custodie', equipmentCustodyWords(machine.custodyState)],
    ['Ultima inspecție', equipmentVerdictWords(machine.lastInspectionVerdict)],
    ['Inspectat la', machine.lastInspectedAt],
    ['Ultima utilizare', machine.lastUsageAt],
    ['Ore declarate', machine.lastHoursUsed],
    ['Combustibil (l)', machine.lastFuelUsed],
    ['Defect', equipmentDefectWords(machine.defectState)],
    ['Motiv defect', machine.defectReason],
  ],
  document: (paper) => [
    ['Număr', paper.formNumber],
    ['Tip', paper.templateType],
    ['Expiră', paper.expiresAt],
  ],
  material_request: (request) => [
    ['Număr', request.requestNumber],
    ['Urgență', request.urgency],
    ['Motiv respingere', request.rejectionReason],
  ],
  site: () => [],
};

/** Whoever shows a label looks it up. */
export function payloadRows({ subject, payload }: ShownSubject, locale: string) {
  // Null, undefined and the empty string are dropped, but zero stays: 0 reported hours is still a
  // row. A date is formatted only when it is a number; one that arrives as text goes through
  // toText like other values.
  return ROWS[subject.subjectType](payload)
    .filter(([, value]) => (value ?? '') !== '')
    .map(([label, value]) => ({
      label,
      value:
        typeof value === 'number' && DATED.includes(label)
          ? formatWorkerDate(value, DATE_AND_TIME, locale)
          : toText(value),
    }));
}

/**
 * Expects the untranslated label from ROWS. A translated one would match nothing and get the
 * information icon.
 */
export function detailIcon(label: string): IconName {
  if (label === 'Prioritate' || label === 'Urgență') return 'flag-outline';
  if (label === 'Termen' || label === 'Expiră') return 'calendar-outline';
  return label === 'Loc' ? 'location-outline' : 'information-circle-outline';
}

const STATUS_ICONS = new Map<string, IconName>([
  ['completion_submitted', 'time-outline'],
  ['completed', 'checkmark-done'],
  ['in_progress', 'play'],
  ['paused', 'pause'],
  ['blocked', 'alert-circle-outline'],
  ['rework_requested', 'alert-circle-outline'],
  ['cancelled', 'close'],
  ['declined', 'close'],
]);

/**
 * A status without an entry, such as 'pending' or 'assigned', gets the plain ellipse.
 */
export const statusIcon = (status: string) => STATUS_ICONS.get(status) ?? 'ellipse-outline';

/**
 * Keyed by what taskBlockCause returns, with null for a task that nothing holds up. The waits flag
 * has two uses: it makes the banner a warning, and it keeps primaryTaskAction from offering a
 * start.
 */
export const BLOCK_LINES = {
  waiting_material: { text: 'Lucrarea așteaptă materialul cerut. O pornești când ajunge pe șantier.', waits: true },
  waiting_problem: { text: 'Lucrarea așteaptă rezolvarea problemei care a oprit-o.', waits: true },
  material_arrived: { text: 'Materialul a ajuns — pornești lucrarea?', waits: false },
  problem_settled: { text: 'Problema e rezolvată — pornești lucrarea?', waits: false },
  none: null,
};

export interface TaskStep {
  label: string;
  eventType: 'accepted' | 'started' | typeof REPORT_EVENT;
  icon: IconName;
}

/** The one thing that the worker does next with a task. */
export function primaryTaskAction(task: ShownSubject): TaskStep | null {
  // The cause of a block is looked at before the status. A task with material_arrived is offered
  // 'Pornesc lucrarea' whatever its status says, and one that still waits gets no step. With the
  // cause 'none' the status decides, so a blocked task without a known cause can be started again
  // through 'Încep lucrul'.
  const block = BLOCK_LINES[taskBlockCause(task.payload)];
  if (block) return block.waits ? null : { label: 'Pornesc lucrarea', eventType: 'started', icon: 'play' };
  switch (fieldSubjectStatus(task)) {
    case 'pending':
    case 'assigned':
      return { label: 'Accept lucrarea', eventType: 'accepted', icon: 'checkmark' };
    case 'accepted':
    case 'paused':
    case 'blocked':
    case 'rework_requested':
      return { label: 'Încep lucrul', eventType: 'started', icon: 'play' };
    case 'in_progress':
      return { label: 'Trimit spre verificare', eventType: REPORT_EVENT, icon: 'send' };
    // Covers the states with nothing left for the worker to press, such as completion_submitted,
    // completed and cancelled, as well as any status not listed above.
    default:
      return null;
  }
}

/** Whoever sees an open issue may add photos; only its owner resolves it. */
export function issueOffer({ ownedByYou, status }: PlainRecord): 'resolve' | 'photos' | null {
  // Ownership must be exactly true, and the status one of the three open ones. An owner whose
  // issue has some other status falls through to the line below.
  if (ownedByYou === true && ['reported', 'acknowledged', 'in_progress'].some((open) => open === status))
    return 'resolve';
  // A resolved or closed issue offers nothing, not even to its owner. Any other status, including
  // an unknown or absent one, still allows photos.
  return status === 'resolved' || status === 'closed' ? null : 'photos';
}
