import { useMemo } from 'react';
import { offlineDb } from '@/database/asyncStorageDb';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import { isOpenForWork, type SiteRow } from '@/services/fieldWork/assignedProjects';
import type { StoredProject } from '@/services/sites/attendanceGeofences';
import { projectIdOf } from '@/services/sites/projectPlace';
import { getPontajManualRescueProjects } from '@/services/timeTracking/manualRescue';
import { useRead } from '../useRead';
import { useSessionOwner } from '../useSessionOwner';

async function readStored(companyId: string | null): Promise<StoredProject[]> {
  await offlineDb.initialize();
  return companyId ? offlineDb.getProjects(companyId) : [];
}

/**
 * The sites that the server last assigned to the worker, to be shown until it answers. Android ends the application all
 * day long, and what he reports after a start in a cellar needs a site all the same.
 */
export function useKeptSites(scope: ManualAttendanceScope | null): SiteRow[] {
  const owner = useSessionOwner();
  const { answer: stored } = useRead(owner.companyId, () => readStored(owner.companyId));
  return useMemo(() => {
    if (scope?.kind !== 'assigned' || !stored) return [];
    const open = stored.filter(isOpenForWork);
    return getPontajManualRescueProjects(open, owner, scope).map(({ projectId, projectName }) => {
      const { address, status } = open.find((project) => projectIdOf(project) === projectId) ?? {};
      return { _id: projectId, name: projectName, address, status };
    });
  }, [stored, owner, scope]);
}
