import { createStore } from 'zustand/vanilla';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { toStoredProject } from '@/services/offlineSync/pull/projects';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import {
  filterAttendanceGeofences,
  isGeofenceEnabled,
  type ProjectRecord,
  type StoredProject,
  selectScopedAttendanceGeofences,
} from './attendanceGeofences';

const NO_SCOPE = null;

/** Under which the ids are kept of the projects at which a worker's attendance was last watched. */
export function geofencedScopeKey(workerId: string | null): string {
  return `@offline_geofenced_scope:${workerId ?? 'session'}`;
}

/** The projects of a company as the phone keeps them for the time without a network. */
export class OfflineProjects {
  readonly store = createStore<{ projects: StoredProject[]; scopeIds: string[] | null }>(() => ({
    projects: [],
    scopeIds: NO_SCOPE,
  }));
  private shownCompany: string | null = null;
  private scopeReading = 0;
  private writtenScope: string | null = null;

  /** Answers the end, after which a late answer comes to nothing. */
  show(companyId: string | null): () => void {
    let isShown = true;
    if (companyId !== this.shownCompany) {
      this.shownCompany = companyId;
      this.store.setState({ projects: [] });
    }
    const load = async () => {
      await offlineDb.initialize();
      if (!companyId) console.warn('[useOfflineProjects] No companyId available - returning empty');
      const projects = companyId ? await offlineDb.getProjects(companyId) : [];
      if (isShown) this.store.setState({ projects });
    };
    load().catch((error) => console.error('[useOfflineProjects] Error loading local:', error));
    return () => {
      isShown = false;
    };
  }

  hide(): void {
    this.store.setState({ projects: [] });
  }

  /** Without a key, none. */
  async readScope(key: string | null): Promise<void> {
    this.scopeReading += 1;
    const reading = this.scopeReading;
    const scopeIds = key && (await readIds(key));
    if (reading === this.scopeReading) this.store.setState({ scopeIds: scopeIds || NO_SCOPE });
  }

  /** Keeps what the server sent. */
  async keep(companyId: string, projects: readonly BootstrapProject[], isShown: () => boolean): Promise<void> {
    const rows = projects.map((project) => ({
      ...toStoredProject(project),
      client_name: project.clientName ?? '',
      address: project.address ?? '',
    }));
    try {
      await offlineDb.bulkUpsertProjects(rows);
      if (isShown() && companyId === this.shownCompany) this.store.setState({ projects: rows });
    } catch (error) {
      console.error('[useOfflineProjects] Error caching:', error);
    }
  }

  /** Remembers at which projects attendance is watched; none is an answer, too. */
  async keepScope(key: string, geofences: readonly BootstrapProject[]): Promise<void> {
    const scopeIds = geofences.map(({ _id }) => String(_id ?? '')).filter(Boolean);
    const signature = `${key}::${scopeIds.join('|')}`;
    if (signature === this.writtenScope) return;
    this.writtenScope = signature;
    this.scopeReading += 1;
    this.store.setState({ scopeIds });
    await keyValue.setItem(key, JSON.stringify(scopeIds)).catch(() => undefined);
  }
}

async function readIds(key: string): Promise<string[] | null> {
  try {
    const ids: unknown = JSON.parse((await keyValue.getItem(key)) ?? 'null');
    return Array.isArray(ids) ? ids : null;
  } catch {
    return null;
  }
}

/** Where attendance is watched: as the server says it, else as the phone last knew it. */
export function selectGeofencedProjects({
  live,
  projects,
  scopeIds,
}: {
  /** Null while the server cannot be asked or has not answered. */
  live: readonly BootstrapProject[] | null;
  projects: readonly StoredProject[];
  scopeIds: readonly string[] | null;
}): ProjectRecord[] {
  const known = scopeIds ? selectScopedAttendanceGeofences(projects, scopeIds) : projects.filter(isGeofenceEnabled);
  return filterAttendanceGeofences<ProjectRecord>(live ?? known);
}
