import { useState } from 'react';
import type { FieldSubject } from '@/database/mobileAgentV1';
import { useFocusedRun } from '@/hooks/useFocusedRun';
import { useOfflineProjects } from '@/hooks/useOfflineData/useOfflineProjects';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import { fieldSubjectSyncState, fieldSubjectTitle } from '@/services/fieldWork/fieldSubjects';
import {
  type ConversationDestinations,
  handleMobileAgentRelease1Wake,
  listMobileAgentRelease1ConversationDestinations,
} from '@/services/mobileAgent/bridge';
import { getPontajManualRescueProjects } from '@/services/timeTracking/manualRescue';
import { officeTime } from '@/utils/time';

/** The backend names no more of a worker's sites than this. */
const MOST_ASSIGNED = 100;
const FAILED = 'Lista nu a putut fi actualizată. Încearcă din nou.';

export interface DestinationRow {
  title: string;
  subject: FieldSubject;
}

const byTitle = (rows: DestinationRow[]) => rows.sort((one, other) => one.title.localeCompare(other.title));

const isInForce = ({ validUntil }: ManualAttendanceScope) =>
  validUntil === undefined || (Number.isSafeInteger(validUntil) && validUntil > officeTime.now());

/** The worker's sites, and after them the field work that the phone holds. */
export function useDestinations() {
  const { session: owner } = useWorkerSession();
  const isOffline = !usePhoneIsOnline();
  const [destinations, setDestinations] = useState<ConversationDestinations | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [isConfirmed, setConfirmed] = useState(false);
  const [notice, setNotice] = useState<string | null>(null);
  const [refreshes, setRefreshes] = useState(0);

  useFocusedRun(`${isOffline}:${refreshes}`, async (isCurrent) => {
    setLoading(true);
    setNotice(null);
    try {
      const stored = await listMobileAgentRelease1ConversationDestinations();
      if (!isCurrent()) return;
      setDestinations(stored);
      setLoading(false);
      if (isOffline) return;
      const sync = fieldSubjectSyncState(await handleMobileAgentRelease1Wake());
      const fresh = isCurrent() && (await listMobileAgentRelease1ConversationDestinations());
      if (!fresh || !isCurrent()) return;
      setDestinations({ ...fresh, partial: fresh.partial || sync === 'partial' });
      setConfirmed(sync === 'complete');
      if (sync === 'error' || sync === 'unknown') setNotice(FAILED);
      if (sync === 'disabled') setNotice('Mesageria este oprită temporar. Conversațiile salvate rămân disponibile.');
    } catch {
      if (!isCurrent()) return;
      setNotice(FAILED);
      setLoading(false);
    }
  });

  const { projects, manualAttendanceScope: offered } = useOfflineProjects();
  const scope =
    offered?.sessionGeneration === owner.sessionGeneration && offered && isInForce(offered) ? offered : null;
  const sites = getPontajManualRescueProjects(projects, owner, scope).map(
    ({ projectId, projectName }): DestinationRow => ({
      title: projectName,
      subject: { subjectType: 'site', subjectId: projectId, projectId },
    }),
  );
  const fieldWork = (destinations?.subjects ?? [])
    .filter(({ subject }) => subject.subjectType !== 'site')
    .map((snapshot) => ({ title: fieldSubjectTitle(snapshot), subject: snapshot.subject }));

  return {
    rows: [...byTitle(sites), ...byTitle(fieldWork)],
    isOffline,
    isLoading,
    notice,
    /** The server has told all there is. */
    isWhole: isConfirmed && scope !== null,
    knowsAssignments: scope !== null,
    isPartial: destinations?.partial === true || (scope?.projectIds.length ?? 0) >= MOST_ASSIGNED,
    refresh: () => setRefreshes(refreshes + 1),
  };
}
