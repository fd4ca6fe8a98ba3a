import { createStore } from 'zustand/vanilla';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { keepProjects, toStoredProject } from '@/services/offlineSync/pull/projects';
import type { BootstrapProject, MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import type { SessionOwner } from '@/store/authStore';
import { Listeners } from '@/utils/listeners';
import {
  filterAttendanceGeofences,
  isGeofenceEnabled,
  type ProjectRecord,
  type StoredProject,
  selectScopedAttendanceGeofences,
} from './attendanceGeofences';
import { keepSiteNames } from './siteNames';

/** Under which the ids are kept of the projects at which a worker's attendance was last watched. */
export function geofencedScopeKey(workerId: string | null): string {
  return `@offline_geofenced_scope:${workerId ?? 'session'}`;
}

/** Told with the sites of a company that a phone with a full storage could not keep. */
const changes = new Listeners<[unstored: StoredProject[] | null]>();

/** Keeps where the office has its worker work, and at which of the projects his attendance is watched: none is an answer, too. */
export async function keepOfficeSites(answer: MobileSessionBootstrap, worker: SessionOwner): Promise<void> {
  await keepProjects(answer);
  const rows = answer.projects?.rows;
  if (!rows) return;
  const own = filterAttendanceGeofences(rows.filter(({ companyId }) => companyId === worker.companyId));
  const text = JSON.stringify(own.map(({ _id }) => _id));
  await keyValue.update(geofencedScopeKey(worker.workerId), () => text);
  changes.tell(offlineDb.readOnlyMode ? rows.map(toStoredProject) : null);
  await keepSiteNames(worker, rows);
}

/** The projects of a company as the phone keeps them for the time without a network. */
export class OfflineProjects {
  readonly store = createStore<{ projects: StoredProject[]; scopeIds: string[] | null }>(() => ({
    projects: [],
    scopeIds: null,
  }));
  private shownCompany: string | null = null;

  /** Answers the end, after which a late answer comes to nothing. Without a key for it, there is no scope. */
  show(companyId: string | null, scopeKey: string | null): () => void {
    let isShown = true;
    if (companyId !== this.shownCompany) {
      this.shownCompany = companyId;
      this.store.setState({ projects: [] });
    }
    const load = async (unstored: StoredProject[] | null) => {
      await offlineDb.initialize();
      if (!companyId) console.warn('[useOfflineProjects] No companyId available - returning empty');
      const stored = companyId ? await offlineDb.getProjects(companyId) : [];
      const projects = unstored?.filter((project) => project.company_id === companyId) ?? stored;
      const scopeIds = scopeKey && (await readIds(scopeKey));
      if (isShown) this.store.setState({ projects, scopeIds: scopeIds || null });
    };
    const show = (unstored: StoredProject[] | null) =>
      load(unstored).catch((error) => console.error('[useOfflineProjects] Error loading local:', error));
    void show(null);
    const stopFollowing = changes.add(show);
    return () => {
      isShown = false;
      stopFollowing();
    };
  }

  hide(): void {
    this.store.setState({ projects: [] });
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
