/*
 * Brings projects onto the phone, from the bootstrap where its list is good enough and otherwise
 * by a query. Either way the answer becomes a list of rows with a flag that says whether it is
 * complete. Storing writes the changed records, notes what is stored, and removes unnamed projects
 * only when the flag is set. A bootstrap can also be stored directly, without a pull.
 */
import type { OfflineProject, Unsaved } from '@/database/asyncStorageDb';
import { callAs } from '@/services/foundation/callAs';
import { convex } from '@/services/foundation/convex';
import type { BootstrapProject, MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { hasWholeSections } from '@/services/workerSession/mobileSessionBootstrapCache';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { offlineSyncPartner } from '../partners';
import { withTimeout } from '../timing';
import { changedRecords, noteStoredRecords } from './changedRecords';
import type { PullScope } from './scope';

interface ProjectList {
  rows: BootstrapProject[];
  /** Projects that it does not name are gone. */
  isComplete: boolean;
}

type ListAnswer = BootstrapProject[] | { rows?: BootstrapProject[]; authoritative?: boolean; hasMore?: boolean } | null;

/**
 * Stored, this changes nothing: there are no rows to write, and being incomplete it removes none.
 */
const NONE: ProjectList = { rows: [], isComplete: false };

/** Answers how many projects came. Those of a whole bootstrap are kept with the rest of it. */
export async function pullProjects(scope: PullScope): Promise<number> {
  const section = sectionOf(scope.bootstrap);
  // A section exists only if the bootstrap does, so the assertion holds.
  if (section && hasWholeSections(scope.bootstrap!)) return section.rows.length;
  const list = section ?? (await listProjects(scope));
  // The session may have changed during the query. Then nothing is stored, though the count is
  // still returned.
  if (scope.session.isCurrent()) await storeProjects(list);
  return list.rows.length;
}

/** Keeps the worker's sites for the time without a network. */
export async function keepProjects(answer: MobileSessionBootstrap): Promise<void> {
  // A section that was refused is still good for adding and updating. Marked incomplete, its rows
  // cannot cause a removal.
  await storeProjects(sectionOf(answer) ?? { rows: answer.projects?.rows ?? [], isComplete: false });
}

async function storeProjects({ rows, isComplete }: ProjectList): Promise<void> {
  const offlineDb = offlineSyncPartner('offlineDb');
  if (rows.length > 0) {
    const records = rows.map(toStoredProject);
    const changed = changedRecords('projects', records, await offlineDb.getProjects());
    if (changed.length > 0) await offlineDb.bulkUpsertProjects(changed);
    // Comes after the write, so records whose write failed are not noted as stored.
    noteStoredRecords('projects', records);
  }
  // Stands outside the check for rows, because a complete list may be empty and must still take
  // effect.
  if (isComplete) await offlineDb.removeStaleProjects(rows.map(({ _id }) => _id));
}

/** Null when the bootstrap's list is not the worker's own, or was cut. */
function sectionOf(bootstrap: MobileSessionBootstrap | null): ProjectList | null {
  const section = bootstrap?.status === 'ok' ? bootstrap.projects : null;
  if (!section || !Array.isArray(section.rows)) return null;
  // A missing `hasMore` counts as whole; only an explicit true means that rows were cut.
  const isWhole = section.hasMore !== true;
  const isWholeCompany = section.source === 'capped_company_fallback' && isWhole;
  const isPrunable = section.authoritativeForPrune === true && isWhole;
  // One of three grounds is enough to use the rows. With `authoritativeForScope` true and
  // `hasMore` true they are used, yet the list is not complete, so nothing is removed.
  if (section.authoritativeForScope !== true && !isPrunable && !isWholeCompany) return null;
  return { rows: section.rows, isComplete: isPrunable || (isWholeCompany && section.authoritative === true) };
}

async function listProjects({ session, hasToken, bootstrap }: PullScope): Promise<ProjectList> {
  // Without a token a plain array counts as the full list, while the same array from the session
  // query below does not.
  if (!hasToken) return toList(await withTimeout(convex.query<ListAnswer>('projects:list')), true);
  // With any other status, or no bootstrap, nothing is asked and the pull answers 0.
  const canAsk = bootstrap?.status === 'ok' || bootstrap?.status === 'disabled';
  if (!canAsk) return NONE;
  return toList(await withTimeout(callAs<ListAnswer>(session, 'projects:listForSession', {}, 'query')), false);
}

function toList(answer: ListAnswer, isPlainListComplete: boolean): ProjectList {
  // An empty plain array is never complete, or one empty answer would remove all projects. Two
  // rows from `projects:list` are complete, the same two from `projects:listForSession` are not.
  if (Array.isArray(answer)) return { rows: answer, isComplete: isPlainListComplete && answer.length > 0 };
  if (!isRecord(answer) || !Array.isArray(answer.rows)) return NONE;
  return { rows: answer.rows, isComplete: answer.authoritative === true && answer.hasMore !== true };
}

/**
 * Flattens a project into one row. A missing progress becomes 0, and the geofence is 1 only for an
 * exact true. `updated_at` is the phone's time of conversion, so it can differ between two pulls
 * of the same project.
 */
export function toStoredProject(project: BootstrapProject): Unsaved<OfflineProject> {
  const { location } = project;
  const jsonOrNull = (value: unknown) => (value ? JSON.stringify(value) : null);
  return {
    convex_id: project._id,
    company_id: project.companyId,
    name: project.name,
    client_name: project.clientName,
    address: project.address,
    status: project.status,
    progress: project.progress || 0,
    budget: project.budget,
    spent: project.spent,
    geofence_enabled: project.geofenceEnabled === true ? 1 : 0,
    location_lat: location?.lat,
    location_lng: location?.lng,
    location_radius: location?.radius,
    location_geofenceType: location?.geofenceType ?? null,
    location_polygon: jsonOrNull(location?.polygon),
    location_wakeCircle: jsonOrNull(location?.wakeCircle),
    synced: 1,
    updated_at: phoneTime.now(),
  };
}
