import { type SiteTaskChoices, TASK_CHOICES_SHOWN } from '@/hooks/fieldWork/useSiteTaskChoices';
import type { AssignedProjectsState } from '@/services/fieldWork/assignedProjects';
import type { FieldIssueDraftScope } from '@/services/fieldWork/issues/draft';
import type { FieldIssueDraftState } from '@/services/fieldWork/issues/draftEditor';

export type ReportEntry = Pick<FieldIssueDraftScope, 'entryProjectId' | 'entryCategory'>;

export function draftNote({ value, status, error }: FieldIssueDraftState, hasContent: boolean): string {
  if (error === 'read') return 'Ciorna nu poate fi citită. Nu o înlocuim automat.';
  if (error === 'write') return 'Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.';
  if (status === 'loading') return 'Se recuperează ciorna…';
  if (status === 'saving') return 'Se salvează ciorna…';
  if (value?.submission) return 'Raportul pregătit se reîncearcă folosind aceleași date.';
  return hasContent ? 'Ciornă salvată pe telefon · netrimisă' : 'Textul netrimis se păstrează pe acest telefon.';
}

const SITE_MESSAGES = {
  loading: 'Se verifică locațiile repartizate…',
  offline:
    'Fără internet. Lista locațiilor nu este încă verificată. Reconectează telefonul; textul introdus rămâne în formular.',
  empty: 'Nu există încă un șantier atribuit. Raportul nu poate fi legat în siguranță.',
  session_required: 'Accesul contului trebuie verificat. Intră din nou în cont înainte de a salva raportul.',
  error:
    'Nu am putut verifica locațiile pentru raport. Verifică internetul și redeschide raportul dacă eroarea continuă.',
  unverified: 'Repartizarea pentru raport nu este confirmată. Cere responsabilului să verifice accesul la locație.',
  ready: 'Locații din ultima verificare. Serverul verifică din nou repartizarea când revine internetul.',
};

export const siteMessage = ({ kind, offline }: AssignedProjectsState) =>
  kind === 'ready' && !offline ? null : SITE_MESSAGES[kind];

/** The first few, and after them the one that the draft names. */
export const offeredTasks = ({ tasks }: SiteTaskChoices, relatedTaskId: string | null) =>
  tasks.filter(({ id }, at) => at < TASK_CHOICES_SHOWN || id === relatedTaskId);
