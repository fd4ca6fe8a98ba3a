import { useMemo } from 'react';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { useAuthStore } from '@/store/authStore';
import { useLiveQuery } from '../useLiveQuery';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';

interface ProjectList {
  projects: BootstrapProject[];
  isLoading: boolean;
}

interface OneProject {
  /** Undefined until the answer has come, and for good without an id. */
  project: BootstrapProject | null | undefined;
  isLoading: boolean;
}

const NONE: BootstrapProject[] = [];

const useSessionToken = () => useAuthStore((session) => session.sessionToken);

function useProjectList(queryWithoutSession: string): ProjectList {
  const hasToken = Boolean(useSessionToken());
  const bootstrap = useMobileSessionBootstrap({ enabled: hasToken, projectLimit: 100, recentEntryLimit: 14 });
  const { answer } = useLiveQuery<BootstrapProject[]>(queryWithoutSession, hasToken ? null : {});
  if (!hasToken) return { projects: answer ?? NONE, isLoading: answer === undefined };
  const hasList = bootstrap.status === 'ok' || bootstrap.isFallback;
  return { projects: hasList ? bootstrap.projects : NONE, isLoading: bootstrap.isLoading };
}

export function useProjects(): ProjectList {
  return useProjectList('projects:list');
}

export function useGeofencedProjects(): ProjectList {
  const hasToken = Boolean(useSessionToken());
  const { projects, isLoading } = useProjectList('projects:listGeofencedSites');
  const fenced = useMemo(
    () => (hasToken ? projects.filter(({ location }) => location) : projects),
    [hasToken, projects],
  );
  return { projects: fenced, isLoading };
}

export function useProject(projectId: string | null | undefined): OneProject {
  const sessionToken = useSessionToken();
  const name = sessionToken ? 'projects:getForSession' : 'projects:get';
  const args = projectId && (sessionToken ? { sessionToken, projectId } : { id: projectId });
  const { answer } = useLiveQuery<BootstrapProject | null>(name, args || null);
  return { project: answer, isLoading: answer === undefined };
}

export function useProjectWithDetails(id: string | null | undefined): OneProject {
  const { answer } = useLiveQuery<BootstrapProject | null>('projects:getWithDetails', id ? { id } : null);
  return { project: answer, isLoading: answer === undefined };
}
