import type { SiteRow } from '@/services/fieldWork/assignedProjects';
import { type ReadState, stateOfList } from '@/services/foundation/readState';
import { type MobileSessionBootstrapResult, useMobileSessionBootstrap } from '../useMobileSessionBootstrap';
import { useKeptSites } from './useKeptSites';

export interface OwnSites {
  sites: readonly SiteRow[];
  state: ReadState;
  server: MobileSessionBootstrapResult;
}

/** The worker's sites, also those where the work is over: the server's, and until it answers those that the phone keeps. */
export function useOwnSites(): OwnSites {
  const server = useMobileSessionBootstrap({ projectLimit: 100, recentEntryLimit: 14 });
  const kept = useKeptSites(server.workerProjectScope);
  const sites = server.state === 'ready' || kept.length === 0 ? server.projects : kept;
  return { sites, state: stateOfList(sites === kept ? 'ready' : server.state, sites), server };
}
