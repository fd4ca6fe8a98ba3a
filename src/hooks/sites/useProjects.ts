/*
 * Serves the worker's projects, as lists or one by one, to sessions with and without a token. With
 * a token the lists come from the session bootstrap, and without one from a live query. Both
 * sources are hooks and are called on each render, with the one that does not apply switched off.
 */
import { useMemo } from 'react';
import { type ReadState, stateOfList } from '@/services/foundation/readState';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { useLiveQuery, useOwnQuery } from '../useLiveQuery';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';
import { useHasToken } from '../useSessionOwner';

interface ProjectList {
  projects: BootstrapProject[];
  state: ReadState;
}

interface OneProject {
  /** Undefined until the answer has come, and for good without an id. */
  project: BootstrapProject | null | undefined;
  isLoading: boolean;
}

/**
 * One shared array keeps the same identity while no answer is there, so memos that depend on the
 * list hold.
 */
const NONE: BootstrapProject[] = [];

function useProjectList(queryWithoutSession: string): ProjectList {
  const hasToken = useHasToken();
  const bootstrap = useMobileSessionBootstrap({ enabled: hasToken, projectLimit: 100, recentEntryLimit: 14 });
  // Null arguments switch the query off, just as enabled does for the bootstrap above.
  const { answer = NONE, state } = useLiveQuery<BootstrapProject[]>(queryWithoutSession, hasToken ? null : {});
  if (!hasToken) return { projects: answer, state };
  return { projects: bootstrap.projects, state: stateOfList(bootstrap.state, bootstrap.projects) };
}

export function useProjects(): ProjectList {
  return useProjectList('projects:list');
}

export function useGeofencedProjects(): ProjectList {
  const hasToken = useHasToken();
  // The query name matters only without a token. The bootstrap ignores it and returns every
  // project, hence the filter by location below.
  const { projects, ...list } = useProjectList('projects:listGeofencedSites');
  const fenced = useMemo(
    () => (hasToken ? projects.filter(({ location }) => location) : projects),
    [hasToken, projects],
  );
  return { projects: fenced, ...list };
}

export function useProject(projectId: string | null | undefined): OneProject {
  // The two queries differ in their argument's name too, so name and key are chosen as a pair:
  // with a token, 'abc' is sent as { projectId: 'abc' }, otherwise as { id: 'abc' }.
  const [name, id] = useHasToken() ? ['projects:getForSession', 'projectId'] : ['projects:get', 'id'];
  const { answer } = useOwnQuery<BootstrapProject | null>(name, projectId ? { [id]: projectId } : null);
  // Null is an answer and ends the loading; without an id the answer stays undefined and isLoading
  // stays true.
  return { project: answer, isLoading: answer === undefined };
}

export function useProjectWithDetails(id: string | null | undefined): OneProject {
  const { answer } = useLiveQuery<BootstrapProject | null>('projects:getWithDetails', id ? { id } : null);
  return { project: answer, isLoading: answer === undefined };
}
