/*
 * Gives a screen the worker's projects from two sources, the server's answer and a copy kept on
 * the phone, and picks between them by network and by what has arrived. With a token the server's
 * side is the session bootstrap, without one it is two live queries, and both are cut down to the
 * session's company. An effect shows or hides the kept copy as company and worker change. The
 * sites for attendance are selected apart from the list, from the same sources.
 */
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import type { ReadState } from '@/services/foundation/readState';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import {
  filterAttendanceGeofences,
  type ProjectRecord,
  type StoredProject,
} from '@/services/sites/attendanceGeofences';
import { geofencedScopeKey, OfflineProjects, selectGeofencedProjects } from '@/services/sites/offlineProjects';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { useLiveQuery } from '../useLiveQuery';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useHasToken, useSessionOwner } from '../useSessionOwner';

export interface OfflineProjectsView {
  projects: ProjectRecord[];
  isLoading: boolean;
  /** Of what the office says. */
  state: ReadState;
  isOnline: boolean;
  localProjects: StoredProject[];
  /** Undefined until they arrive. */
  convexProjects: BootstrapProject[] | undefined;
  refresh(): Promise<void>;
  /** Where attendance is watched. */
  geofencedProjects: ProjectRecord[];
  manualAttendanceScope: ManualAttendanceScope | null;
}

/** The worker's projects: the server's while there is a network, else the phone's copy. */
export function useOfflineProjects({ enabled = true }: { enabled?: boolean } = {}): OfflineProjectsView {
  const { companyId, workerId } = useSessionOwner();
  const hasToken = useHasToken();
  const isOnline = usePhoneIsOnline();
  // The initialiser runs once for a mounted hook. A store made in the render itself would be a
  // new, unfilled one at the next render.
  const [kept] = useState(() => new OfflineProjects());
  const { projects: localProjects, scopeIds } = useStore(kept.store);
  const served = useServerProjects(enabled, hasToken);
  const convexProjects = useMemo(() => ofCompany(served.projects, companyId), [served.projects, companyId]);
  const geofences = useMemo(() => ofCompany(served.geofences, companyId), [served.geofences, companyId]);

  const scopeKey = hasToken ? geofencedScopeKey(workerId) : null;
  // What show or hide returns is handed to React as the cleanup, which runs before the next
  // company or scope is shown.
  useEffect(() => (enabled ? kept.show(companyId, scopeKey) : kept.hide()), [kept, enabled, companyId, scopeKey]);

  // An empty array is truthy, so an answer of no sites is still passed as live. Null is passed
  // when offline or before an answer. Without a scope key the kept ids are held back as well.
  const geofencedProjects = useMemo(
    () =>
      selectGeofencedProjects({
        live: (isOnline && geofences) || null,
        projects: localProjects,
        scopeIds: scopeKey ? scopeIds : null,
      }),
    [isOnline, geofences, localProjects, scopeKey, scopeIds],
  );
  const { scope } = served;
  // A missing scope gives undefined, which does not equal a null company or worker, so a
  // signed-out session gets null.
  const isOwnScope = scope?.companyId === companyId && scope?.workerId === workerId;
  // An empty list from the server wins over the copy: online with [] and three kept projects, the
  // screen shows none. Loading is said only while the server has not answered and the copy is
  // empty, too.
  return {
    projects: (isOnline && convexProjects) || localProjects,
    state: served.state,
    isLoading: convexProjects === undefined && localProjects.length === 0,
    isOnline,
    localProjects,
    convexProjects,
    refresh,
    geofencedProjects,
    manualAttendanceScope: isOwnScope ? scope : null,
  };
}

/** Undefined lists have not arrived; an empty one is an answer. */
function useServerProjects(enabled: boolean, hasToken: boolean) {
  const bootstrap = useMobileSessionBootstrap({ enabled, projectLimit: 100, recentEntryLimit: 14 });
  const question = enabled && !hasToken ? {} : null;
  const listed = useLiveQuery<BootstrapProject[]>('projects:list', question).answer;
  const listedSites = useLiveQuery<BootstrapProject[]>('projects:listGeofencedSites', question).answer;

  // While the sections are asked for one by one, an empty list only says that none has arrived.
  const own = bootstrap.state === 'ready' ? bootstrap.projects : undefined;
  // The memo keeps the same array while the projects are the same, so the selections that depend
  // on it are not made again at each render.
  const ownSites = useMemo(() => own && filterAttendanceGeofences(own), [own]);
  return {
    projects: hasToken ? own : listed,
    geofences: hasToken ? ownSites : listedSites,
    scope: bootstrap.workerProjectScope,
    state: bootstrap.state,
  };
}

/**
 * Undefined passes through as "not arrived". Without a company, a list that has arrived becomes
 * empty.
 */
function ofCompany(projects: BootstrapProject[] | undefined, companyId: string | null): BootstrapProject[] | undefined {
  return projects?.filter((project) => companyId !== null && project.companyId === companyId);
}

/**
 * Asks for the network at the moment of the call, not as of the last render. Offline it resolves
 * without a sync.
 */
async function refresh(): Promise<void> {
  if (await phoneIsOnline()) await offlineSyncService.forceSync();
}
