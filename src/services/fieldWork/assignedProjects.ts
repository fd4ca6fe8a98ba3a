import { type ReadState, readStateOf } from '@/services/foundation/readState';
import {
  type BootstrapProject,
  isEndedSessionStatus,
  type MobileSessionBootstrap,
} from '@/services/workerSession/mobileSessionBootstrap';
import { trimmedOrNull } from '@/utils/plainData';

export interface AssignedProject {
  id: string;
  name: string;
}

/** What the server and the phone both know of a site. */
export interface SiteRow extends Pick<BootstrapProject, '_id' | 'name'> {
  address?: string | null;
  status?: string | null;
}

export interface AssignedProjectsState {
  kind: ReadState | 'session_required' | 'unverified';
  /** Empty unless the kind is "ready". */
  projects: AssignedProject[];
  /** The server holds more assigned locations than the phone received. */
  partial: boolean;
  offline: boolean;
  /** The office's whole list, heard over a connection that stands: what it lacks is none of the worker's sites. */
  isConclusive: boolean;
}

export interface AssignedProjectsInput {
  sessionToken?: string | null;
  companyId?: string | null;
  workerId?: string | null;
  /** The answer of `useMobileSessionBootstrap`. */
  bootstrap: {
    status: string;
    isLoading: boolean;
    isBootstrapV2: boolean;
    error?: unknown;
    bootstrap: Pick<MobileSessionBootstrap, 'session' | 'projects'> | undefined;
    myProjects: BootstrapProject[];
  };
  /** Stands in for the server's answer until it comes. */
  kept?: readonly SiteRow[];
  offline: boolean;
  /** To the backend: a phone may believe in its network while nobody answers. */
  isConnected: boolean;
  /** Of the worker's present shift. */
  currentProjectId?: string | null;
}

const OPEN_FOR_WORK = ['planificat', 'in_executie'];

export const isOpenForWork = ({ status }: { status?: string | null }) => OPEN_FOR_WORK.includes(status ?? '');

function whyNoOffer(input: AssignedProjectsInput): AssignedProjectsState['kind'] | null {
  const { sessionToken, companyId, workerId, offline } = input;
  const { status, isLoading, isBootstrapV2, error, bootstrap: answer } = input.bootstrap;
  if (!sessionToken || isEndedSessionStatus(status) || !companyId || !workerId) return 'session_required';
  if (status === 'error') return 'error';
  if (isLoading) return readStateOf({ answer: undefined, error }, !offline);
  if (!isBootstrapV2 || status !== 'ok') return offline ? 'offline' : 'unverified';
  if (answer?.session?.companyId !== companyId || answer.session.workerId !== workerId) return 'error';
  return answer.projects?.source === 'assigned' ? null : 'unverified';
}

/** Locations of one name are told apart by their addresses. */
export function named(rows: readonly SiteRow[]): AssignedProject[] {
  const keys = rows.map(({ name }) => (name ?? '').trim().toLowerCase());
  return rows.map(({ _id, name = '', address }, index) => {
    const isShared = keys.indexOf(keys[index]!) !== keys.lastIndexOf(keys[index]!);
    const place = isShared && trimmedOrNull(address);
    return { id: _id, name: place ? `${name} · ${place}` : name };
  });
}

/** A form begins with the first. */
export const presentFirst = (offered: readonly AssignedProject[], presentId: string | null | undefined) => [
  ...offered.filter(({ id }) => id === presentId),
  ...offered.filter(({ id }) => id !== presentId),
];

/** The work locations that a form may offer: assigned to this worker by the server, and planned or under way. */
export function resolveAssignedWorkerProjects(input: AssignedProjectsInput): AssignedProjectsState {
  const { companyId, kept = [], offline, isConnected, currentProjectId } = input;
  const inOrder = (offered: readonly AssignedProject[]) => presentFirst(offered, currentProjectId);
  const obstacle = whyNoOffer(input);
  if ((obstacle === 'offline' || obstacle === 'loading') && kept.length > 0) {
    return { kind: 'ready', projects: inOrder(named(kept)), partial: false, offline, isConclusive: false };
  }
  if (obstacle) return { kind: obstacle, projects: [], partial: false, offline, isConclusive: false };

  const { myProjects, bootstrap: answer } = input.bootstrap;
  const projects = inOrder(
    named(myProjects.filter((row) => row._id && !row.deletedAt && row.companyId === companyId && isOpenForWork(row))),
  );
  const partial = answer?.projects?.hasMore === true || (answer?.projects?.rows?.length ?? 0) > myProjects.length;
  const kindWithoutProjects = partial ? 'unverified' : 'empty';
  const isConclusive = isConnected && !offline && !partial;
  return { kind: projects.length > 0 ? 'ready' : kindWithoutProjects, projects, partial, offline, isConclusive };
}

/** The first one until the worker chooses. What is no longer offered selects nothing. */
export function selectedAssignedWorkerProjectId(
  projects: readonly AssignedProject[],
  requestedId: string | null | undefined,
): string | null {
  const wanted = requestedId ?? projects[0]?.id;
  return projects.find(({ id }) => id === wanted)?.id ?? null;
}

/** A form takes the site for which it was opened: the phone may not have heard yet that it is the worker's. */
export const siteOfForm = (sites: AssignedProjectsState, openedFor: string | null): string | null =>
  sites.isConclusive ? selectedAssignedWorkerProjectId(sites.projects, openedFor) : openedFor;

export {
  resolveAssignedWorkerProjects as resolveMaterialProjects,
  selectedAssignedWorkerProjectId as selectedMaterialProjectId,
};

/** With sites from which the worker has been moved since: he was there. */
export const withFormer = (
  own: readonly AssignedProject[],
  siteIds: readonly string[],
  nameOf: (siteId: string) => string,
): AssignedProject[] => [
  ...own,
  ...siteIds.filter((siteId) => !own.some(({ id }) => id === siteId)).map((id) => ({ id, name: nameOf(id) })),
];

/** With the site that an entry is about. */
export const withSiteOfEntry = (
  sites: AssignedProjectsState,
  siteId: string | null,
  nameOf: (siteId: string) => string,
): AssignedProjectsState => ({ ...sites, projects: withFormer(sites.projects, siteId ? [siteId] : [], nameOf) });
