/*
 * Collects what is known about the worker's sites, from the server, the phone's own store, the
 * connection and the current shift, and has one function resolve it into the state that a form
 * shows. It keeps no state itself and resolves anew on each render.
 */
import { type AssignedProjectsState, resolveAssignedWorkerProjects } from '@/services/fieldWork/assignedProjects';
import { useBackendConnected } from '../useBackendConnected';
import { useCurrentShiftProjectId } from '../useCurrentShiftProjectId';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useSessionOwner, useSessionToken } from '../useSessionOwner';
import { useKeptSites } from './useKeptSites';

/** What a form offers as the site that it is about. */
export function useAssignedProjects(): AssignedProjectsState {
  const { companyId, workerId } = useSessionOwner();
  const bootstrap = useMobileSessionBootstrap({ projectLimit: 100 });
  // Several hooks are called inside this argument, so it must stay free of conditions to keep
  // their order the same on each render.
  return resolveAssignedWorkerProjects({
    sessionToken: useSessionToken(),
    companyId,
    workerId,
    bootstrap,
    kept: useKeptSites(bootstrap.workerProjectScope),
    offline: !usePhoneIsOnline(),
    isConnected: useBackendConnected(),
    currentProjectId: useCurrentShiftProjectId(),
  });
}
