import { refreshSiteSnapshotHeadless } from '@/services/attendanceCore/headlessSiteRefresh';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { PlainRecord } from '@/utils/plainData';

/** "completed" says that a step ran: each tells its own outcome elsewhere. */
export async function refreshRelease1Context({
  requestedSections,
}: {
  requestedSections: readonly string[];
}): Promise<PlainRecord> {
  const asksFor = (...sections: string[]) =>
    requestedSections.length === 0 || sections.some((section) => requestedSections.includes(section));
  const result: PlainRecord = {};
  if (asksFor('sites', 'projects')) result.siteRefresh = await refreshSiteSnapshotHeadless({ force: true });
  if (asksFor('config')) {
    await pontajModeService.refreshConfig();
    result.configRefresh = 'completed';
  }
  if (asksFor('tasks', 'messages', 'schedule', 'health')) {
    await offlineSyncService.sync();
    result.dataRefresh = 'completed';
  }
  return result;
}
