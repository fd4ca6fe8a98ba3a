import { copy } from '@/i18n/copy';
import { alertService } from '@/services/feedback/alertService';
import { NOT_CONFIRMED } from '../onlineCall';
import type { TaskStepItem } from './taskSteps';

export const REPORT_OBSTACLES = {
  hours: { title: 'Ore invalide', message: 'Scrie orele ca 7:30 sau 7,5.' },
  freeHours: { title: 'Ore invalide', message: 'Introdu un număr valid de ore lucrate.' },
  unsentPhoto: {
    title: 'Poza nu s-a trimis',
    message: 'O poză nu s-a trimis încă. Pornește internetul, atinge poza, apoi trimite din nou.',
  },
  noPhoto: {
    title: 'Lipsește poza',
    message: 'Biroul cere o poză cu lucrarea gata. Fă o poză (ai nevoie de internet) și trimite din nou.',
  },
} as const;

export type Obstacle = (typeof REPORT_OBSTACLES)[keyof typeof REPORT_OBSTACLES];

interface ReportForm {
  hours: { value: object | null; isFreeField: boolean };
  photos: { unsent: boolean; unheard: boolean; readyEvidenceIds: readonly string[] };
  requiresPhoto: boolean;
  steps: {
    /** As he has ticked them. */
    items: readonly TaskStepItem[];
    hasUnsavedTicks: boolean;
    /** The office did not take those that he has saved. */
    areRefused: boolean;
    /** Whether they are stored on the phone, from where they go before the report. */
    save(): Promise<boolean>;
  };
}

/** Why a completion report cannot be sent as it stands. */
function reportObstacle({ hours, photos, requiresPhoto }: ReportForm) {
  if (!hours.value && !hours.isFreeField) return REPORT_OBSTACLES.hours;
  if (photos.unsent) return REPORT_OBSTACLES.unsentPhoto;
  if (requiresPhoto && photos.readyEvidenceIds.length === 0) return REPORT_OBSTACLES.noPhoto;
  return hours.value ? null : REPORT_OBSTACLES.freeHours;
}

/**
 * The phone may have deleted the photo, or the server refuse it: it can then never be sent, and would hold back for
 * good what the worker wrote.
 */
export async function goesWithoutPhoto({ unheard }: Pick<ReportForm['photos'], 'unheard'>): Promise<boolean> {
  const obstacle = unheard ? { title: 'Fotografie', message: NOT_CONFIRMED } : REPORT_OBSTACLES.unsentPhoto;
  const buttons = ['Înapoi', 'Trimite fără ea'];
  return (await alertService.show({ ...obstacle, buttons, destructive: true })) === 1;
}

/** A report closes the list of steps: what is open then stays so. */
async function goesWithOpenSteps({ items, areRefused }: ReportForm['steps']): Promise<boolean> {
  const required = items.filter((item) => item.required);
  const open = required.filter(({ checked }) => areRefused || !checked).map(({ text }) => `• ${text}`);
  if (open.length === 0) return true;
  const message = `${open.join('\n')}\n\n${copy('După trimitere nu mai pot fi bifați.')}`;
  const buttons = ['Înapoi la pași', 'Trimite așa'];
  return (await alertService.show({ title: 'Pași obligatorii nebifați', message, buttons, destructive: true })) === 1;
}

/** The phone may be exchanging the earlier ones with the office at that moment. */
async function goesWithoutTicks(): Promise<boolean> {
  const message = 'Nu putem confirma salvarea pașilor. Verifică starea și reîncearcă.';
  const buttons = ['Înapoi la pași', 'Trimite așa'];
  return (await alertService.show({ title: 'Bife nesalvate', message, buttons, destructive: true })) === 1;
}

/** Whether the report may go, with all that he has ticked stored before it; tells of what stands in its way. */
export async function mayReport(form: ReportForm, tell: (obstacle: Obstacle) => unknown): Promise<boolean> {
  let obstacle = reportObstacle(form);
  if (obstacle === REPORT_OBSTACLES.unsentPhoto) {
    if (!(await goesWithoutPhoto(form.photos))) return false;
    obstacle = reportObstacle({ ...form, photos: { ...form.photos, unsent: false } });
  }
  if (obstacle) {
    tell(obstacle);
    return false;
  }
  const { steps } = form;
  if (!(await goesWithOpenSteps(steps))) return false;
  return !steps.hasUnsavedTicks || (await steps.save()) || goesWithoutTicks();
}
