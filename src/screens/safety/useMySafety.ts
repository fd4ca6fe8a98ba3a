/*
 * Gathers all that the safety screen needs: the assigned sites, the chosen one, and the safety
 * records asked for with it. The session supplies the sites, the first site or the worker's choice
 * supplies projectId, and a change of projectId changes the arguments of the query.
 */
import { useState } from 'react';
import { useBackendConnected } from '@/hooks/useBackendConnected';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { stateOfList } from '@/services/foundation/readState';
import type { WorkerSafetyRecords } from './safetyRecords';

export type MySafety = ReturnType<typeof useMySafety>;

const UNVERIFIED = 'Locațiile atribuite nu au putut fi verificate. Revino după reconectare.';
/**
 * Keyed by the state of the site list. The null of "ready" means that there is nothing to explain.
 */
const WHY_NO_SITES = {
  loading: 'Se verifică locațiile atribuite…',
  offline: UNVERIFIED,
  error: UNVERIFIED,
  empty: 'Nu ai o locație atribuită disponibilă. Cere firmei să verifice atribuirea.',
  ready: null,
};

export function useMySafety() {
  const session = useMobileSessionBootstrap({ projectLimit: 100 });
  const section = session.bootstrap?.projects;
  // Sites count only when the section says that they are assigned ones; with another source the
  // list stays empty.
  const sites = section?.source === 'assigned' ? session.myProjects : [];
  const [chosenId, choose] = useState<string>();
  // Until the worker chooses, this follows the first site of the list and is undefined while there
  // is none. A choice, once made, wins over the order of the list.
  const projectId = chosenId ?? sites[0]?._id;
  const { answer, error, state } = useWorkerQuery<WorkerSafetyRecords>('ssm:getMySafetyForSession', { projectId });
  return {
    hasFailed: (error ?? session.error) !== undefined,
    isConnected: useBackendConnected(state),
    sites,
    areSitesPartial: section?.hasMore === true,
    // Asked for one by one, the sections do not say whose sites they list.
    whyNoSites: WHY_NO_SITES[session.isFallback ? 'error' : stateOfList(session.state, sites)],
    projectId,
    choose,
    records: answer,
    state,
  };
}
