import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { PlainRecord } from '@/utils/plainData';
import { refreshSiteSnapshotHeadless } from './siteRefresh';

/** "completed" says that a step ran: each tells its own outcome elsewhere. */
export async function refreshRelease1Context({
  requestedSections,
}: {
  requestedSections: readonly string[];
}): Promise<PlainRecord> {
  const asksFor = (...sections: string[]) =>
    requestedSections.length === 0 || sections.some((section) => requestedSections.includes(section));
  const result: PlainRecord = {};
  if (asksFor('sites', 'projects')) result.siteRefresh = await refreshSiteSnapshotHeadless();
  if (asksFor('config')) {
    await pontajModeService.refreshConfig();
    result.configRefresh = 'completed';
  }
  if (asksFor('tasks', 'messages', 'schedule', 'health')) {
    // A push may have started this process, and a pass that is under way may have asked before the office changed anything.
    await offlineSyncService.startAndForceSync();
    result.dataRefresh = 'completed';
  }
  return result;
}
