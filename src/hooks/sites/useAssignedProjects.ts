import { type AssignedProjectsState, resolveAssignedWorkerProjects } from '@/services/fieldWork/assignedProjects';
import { useCurrentShiftProjectId } from '../useCurrentShiftProjectId';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useSessionOwner } from '../useSessionOwner';
import { useKeptSites } from './useKeptSites';

/** What a form offers as the site that it is about. */
export function useAssignedProjects(): AssignedProjectsState {
  const { companyId, workerId } = useSessionOwner();
  return resolveAssignedWorkerProjects({
    companyId,
    workerId,
    bootstrap: useMobileSessionBootstrap({ projectLimit: 100 }),
    kept: useKeptSites(),
    offline: !usePhoneIsOnline(),
    currentProjectId: useCurrentShiftProjectId(),
  });
}
