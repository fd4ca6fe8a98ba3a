/*
 * Gathers the subjects that a worker can open a conversation about into one list of rows, with
 * flags for the screen around it. Sites come from the offline projects, narrowed by the attendance
 * scope; other subjects come from the copy kept on the phone. Each group is sorted by title on its
 * own, and the sites go first.
 */
import type { FieldSubject } from '@/database/mobileAgentV1';
import { useFieldCopy } from '@/hooks/fieldWork/useFieldCopy';
import { useOfflineProjects } from '@/hooks/useOfflineData/useOfflineProjects';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import { fieldSubjectTitle } from '@/services/fieldWork/fieldSubjects';
import { listMobileAgentRelease1ConversationDestinations } from '@/services/mobileAgent/bridge';
import { getPontajManualRescueProjects } from '@/services/timeTracking/manualRescue';
import { officeTime } from '@/utils/time';

/** The backend names no more of a worker's sites than this. */
const MOST_ASSIGNED = 100;
const FAILED = 'Lista nu a putut fi actualizată. Încearcă din nou.';
const PAUSED = 'Mesageria este oprită temporar. Conversațiile salvate rămân disponibile.';

export interface DestinationRow {
  title: string;
  subject: FieldSubject;
}

/**
 * Sorts in place; both callers pass an array fresh from map, so no hook's data is reordered.
 */
const byTitle = (rows: DestinationRow[]) => rows.sort((one, other) => one.title.localeCompare(other.title));

/**
 * A scope without an end stays in force. One that ends exactly now, or whose end is NaN or a
 * fraction, does not.
 */
const isInForce = ({ validUntil }: ManualAttendanceScope) =>
  validUntil === undefined || (Number.isSafeInteger(validUntil) && validUntil > officeTime.now());

/** The worker's sites, and after them the field work that the phone holds. */
export function useDestinations() {
  const { session: owner } = useWorkerSession();
  const { copy: kept, sync, ...phone } = useFieldCopy(listMobileAgentRelease1ConversationDestinations);
  const { answer: destinations } = kept;

  const { projects, manualAttendanceScope: offered, state: sitesState } = useOfflineProjects();
  // A scope offered to another session generation is dropped. The second test of offered matters
  // when both generations are undefined and therefore equal.
  const scope =
    offered?.sessionGeneration === owner.sessionGeneration && offered && isInForce(offered) ? offered : null;
  const sites = getPontajManualRescueProjects(projects, owner, scope).map(
    ({ projectId, projectName }): DestinationRow => ({
      title: projectName,
      subject: { subjectType: 'site', subjectId: projectId, projectId },
    }),
  );
  // Sites are left out here because the list above supplies them; otherwise a site could stand
  // twice.
  const fieldWork = (destinations?.subjects ?? [])
    .filter(({ subject }) => subject.subjectType !== 'site')
    .map((snapshot) => ({ title: fieldSubjectTitle(snapshot), subject: snapshot.subject }));

  const rows = [...byTitle(sites), ...byTitle(fieldWork)];
  // Counts as loading only while there are no rows, so rows already found are not hidden behind a
  // source still on its way.
  const isAnyOnItsWay = phone.isBeingConfirmed || sitesState === 'loading';
  return {
    rows,
    isOffline: !phone.isOnline,
    isLoading: kept.state === 'loading' || phone.isRefreshing || (rows.length === 0 && isAnyOnItsWay),
    notice: kept.error !== undefined || phone.isUnconfirmed ? FAILED : sync === 'disabled' ? PAUSED : null,
    lacksAssignments: scope === null && sitesState !== 'loading',
    isPartial: destinations?.partial === true || sync === 'partial' || (scope?.projectIds.length ?? 0) >= MOST_ASSIGNED,
    refresh: phone.refresh,
  };
}
