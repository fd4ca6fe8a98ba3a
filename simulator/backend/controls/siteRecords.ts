/*
 * Reads a worker's daily logs and a site's quantities and estimates, and lets the office drop
 * estimate lines or put a second estimate in force. Reading turns photo ids into links through the
 * storage; the changes touch only the `estimates` rows.
 */
import type { ControlParts } from './parts';

type OfSite = { projectId: string };

/** The office's view of a site's journal and of what was done of its estimate. */
export function siteRecordControls({ store, storage }: ControlParts) {
  return {
    /** Newest first. */
    listDailyLogs: ({ workerId }: { workerId: string }) =>
      store.read((db) => db.all('dailyLogs', (one) => one.workerId === workerId)).value.reverse(),

    /** Newest first. */
    listSiteQuantities: ({ projectId }: OfSite) =>
      store
        .read((db) => db.all('siteQuantities', (one) => one.projectId === projectId))
        .value.reverse()
        .map((entry) => ({ ...entry, photoUrls: entry.photoStorageIds.map((id) => storage.fileUrl(id)) })),
    listEstimates: ({ projectId }: OfSite) =>
      store.read((db) => db.all('estimates', (one) => one.projectId === projectId)).value,

    removeEstimateLine: ({ projectId, lineCode }: OfSite & { lineCode: string }) =>
      store.transact((db) => {
        // Goes through all estimates of the site, so a second one loses the line as well.
        for (const { _id, lines } of db.all('estimates', (one) => one.projectId === projectId)) {
          db.patch('estimates', _id, { lines: lines.filter((line) => line.lineCode !== lineCode) });
        }
      }),
    /** The mistake that phones must wait out, or its end. */
    setSecondEstimate: ({ projectId, isInForce }: OfSite & { isInForce: boolean }) =>
      store.transact((db) => {
        // The order of the rows decides: the first is the site's own estimate and is never changed
        // here, the second is the one switched on and off.
        const [first, second] = db.all('estimates', (one) => one.projectId === projectId);
        if (!first) throw new Error('The site has no estimate');
        // An existing second estimate only has its flag turned; its lines stay as they are.
        if (second) db.patch('estimates', second._id, { isInForce });
        else if (isInForce) {
          // The first switch-on copies the lines, and a label 'A' becomes 'A bis'. Switching off
          // when there is no second estimate does nothing.
          const { lines, versionLabel } = first;
          db.insert('estimates', { projectId, versionLabel: `${versionLabel} bis`, isInForce, lines });
        }
      }),
  };
}
