import { useMemo } from 'react';
import { isOpenForWork, type SiteRow } from '@/services/fieldWork/assignedProjects';
import { projectIdOf } from '@/services/sites/projectPlace';
import { getPontajManualRescueProjects } from '@/services/timeTracking/manualRescue';
import { useOfflineProjects } from '../useOfflineData/useOfflineProjects';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useSessionOwner } from '../useSessionOwner';

/**
 * Without a network, the sites that the server last assigned to the worker; with one it is asked. Android ends the
 * application all day long, and what he reports after a start in a cellar needs a site all the same.
 */
export function useKeptSites(): SiteRow[] {
  const owner = useSessionOwner();
  const isOnline = usePhoneIsOnline();
  // With a network the map packs follow the same sites, and keep the phone's copy fresh beside every screen.
  const { localProjects, manualAttendanceScope: scope } = useOfflineProjects({ enabled: !isOnline });
  return useMemo(() => {
    if (isOnline || scope?.kind !== 'assigned') return [];
    const open = localProjects.filter(isOpenForWork);
    return getPontajManualRescueProjects(open, owner, scope).map(({ projectId, projectName }) => {
      const { address, status } = open.find((project) => projectIdOf(project) === projectId) ?? {};
      return { _id: projectId, name: projectName, address, status };
    });
  }, [isOnline, localProjects, owner, scope]);
}
