/*
 * Adds two tasks to those of the attendance scenario, so that a test can wake a closed application
 * and have it answer. One refreshes the sites as a command of the office would, the other tells
 * which sites could be offered from what is stored on the phone. Both wait for the stored session
 * first, since a woken process starts with nothing in memory.
 */
import './attendanceRoad.scenario';
import { backgroundTasks } from '#platform/backgroundTasks';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { manualAttendanceScopeCache } from '@/services/attendanceMode/manualAttendanceScopeCache';
import { refreshRelease1Context } from '@/services/mobileAgent/adapters/contextRefresh';
import { geofencedScopeKey, selectGeofencedProjects } from '@/services/sites/offlineProjects';
import { getPontajManualRescueProjects } from '@/services/timeTracking/manualRescue';
import { captureSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';

/** The office's command, as the agent carries it out. */
backgroundTasks.register('RefreshSites', async () => {
  await waitForStoredSession();
  return refreshRelease1Context({ requestedSections: ['sites'] });
});

/** Where the attendance screen would let him check in, opened now without a network. */
backgroundTasks.register('OfferSites', async () => {
  await waitForStoredSession();
  await offlineDb.initialize();
  // The cache answers the synchronous get below from memory, so it has to be filled from storage
  // first.
  await manualAttendanceScopeCache.hydrate();
  const session = captureSession();
  const projects = await offlineDb.getProjects(session.companyId ?? undefined);
  // When nothing is stored under the worker's key, the text "null" is parsed and scopeIds is null
  // instead of a list.
  const scopeIds = JSON.parse((await keyValue.getItem(geofencedScopeKey(session.workerId))) ?? 'null');
  const scope = manualAttendanceScopeCache.get(session, undefined);
  return {
    byPosition: selectGeofencedProjects({ live: null, projects, scopeIds }).map(({ name }) => name),
    byHand: getPontajManualRescueProjects(
      projects.map((project) => ({ ...project })),
      session,
      scope,
    ).map(({ projectName }) => projectName),
  };
});
