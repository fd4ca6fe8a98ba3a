/*
 * Runs sign-outs against a simulated phone and backend, and checks that attendance is wiped from
 * the phone only once the server has it. Visits are recorded into the outbox through the real
 * ledger, faults are set on the phone's storage, and the session store then signs out with the
 * partners given to it here. What the outbox and the server hold afterwards decides each test. The
 * faults, the call limit and the store's clearing member are shared by the tests, so they have to
 * be put back before the next one.
 */
import './testing/backendAddress';
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2Store } from '@/database/offlineV2';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { replaceSessionPartners, useAuthStore } from '@/store/authStore';
import { offlineSyncService, replaceOfflineSyncPartners } from './offlineSyncService';
import { ANDREI, HOUR, ION, outboxRows, recordVisit, withSyncEngine } from './testing';

const { backend, time, signIn } = withSyncEngine();
const { callLimitMs: patience } = time;
const session = useAuthStore.getState;

replaceOfflineSyncPartners({ offlineDb });
// With its start of a sync doing nothing, a sign-in sends no rows by itself, and sendEverything
// alone decides when the outbox empties.
replaceSessionPartners({
  offlineSyncService: { ...offlineSyncService, startAndForceSync: async () => undefined },
  offlineDb,
  offlineV2Store,
});

beforeEach(async () => {
  phone.storage.setFaults([]);
  // The last test puts its own member on the shared store, so the real one goes back before each
  // test. The constant is declared further down, which works because this callback runs after the
  // module has loaded.
  Object.assign(offlineV2Store, { clearAllDataWhenSent: clearWhenSent });
  await keyValue.multiRemove(await keyValue.getAllKeys());
  await signIn(ION);
});
const { clearAllDataWhenSent: clearWhenSent } = offlineV2Store;

const hoursAgo = (hours: number) => clock.now() - hours * HOUR;

async function sendEverything(): Promise<void> {
  await offlineSyncService.pushOfflineV2Outbox({ forceReplay: true });
  expect((await outboxRows()).filter(({ state }) => state !== 'done')).toEqual([]);
}

/**
 * An entry without a check-out may carry undefined there, while the visit says null; both count as
 * open.
 */
function isOnServer({ checkIn, checkOut }: { checkIn: number; checkOut: number | null }): boolean {
  return backend()
    .controls.listEntries()
    .some((entry) => entry.checkIn === checkIn && (entry.checkOut ?? null) === checkOut);
}

test('what the server has leaves the phone with its worker', async () => {
  await recordVisit({ checkIn: hoursAgo(9), checkOut: hoursAgo(8) });
  await sendEverything();
  const alert = { type: 'rest', severity: 'warning', title: 'Program', message: 'Repaus', blockCheckIn: false };
  offlineSyncService.emitComplianceAlertsForUi([alert]);
  await session().logout();
  expect(await outboxRows()).toEqual([]);
  expect(offlineSyncService.pendingComplianceAlerts).toEqual([]);
});

test.each<[string, StorageFault[]]>([
  ['a phone in order', []],
  ['a database that fails', [{ store: 'databases', operation: 'read', effect: 'fail' }]],
  ['a database that fails while it is counted', [{ store: 'databases', operation: 'read', effect: 'fail', times: 1 }]],
  ['a database that is silent', [{ store: 'databases', operation: 'read', effect: 'hang', times: 1 }]],
  ['a key-value store that fails', [{ store: 'keyValue', operation: 'read', effect: 'fail' }]],
])('unsent attendance survives every tap on "sign out", on %s', async (_phone, faults) => {
  const visit = await recordVisit({ checkIn: hoursAgo(7), checkOut: hoursAgo(6) });
  // A read that hangs would hold the sign-out for the full patience, so the limit is cut to 400 ms
  // while the faults last.
  time.callLimitMs = 400;
  phone.storage.setFaults(faults);
  await Promise.all([session().logout(), session().logout()]);
  await session().logout();
  phone.storage.setFaults([]);
  expect(session().isAuthenticated).toBe(false);
  // One visit makes two rows, its check-in and its check-out, and neither may be lost or sent.
  expect((await outboxRows()).map(({ state }) => state)).toEqual(['pending', 'pending']);
  time.callLimitMs = patience;

  await signIn(ION);
  await sendEverything();
  expect(isOnServer(visit)).toBe(true);
});

test('a sign-out that is slow does not delete what the next worker has recorded meanwhile', async () => {
  await recordVisit({ checkIn: hoursAgo(5), checkOut: hoursAgo(4) });
  await sendEverything();
  let wakeUp = (): void => undefined;
  const asleep = new Promise<void>((resume) => {
    wakeUp = resume;
  });
  let cleared: Promise<boolean> | undefined;
  Object.assign(offlineV2Store, {
    clearAllDataWhenSent() {
      // The real clearing starts only when wakeUp is called, long after the sign-out has given up
      // on it. By then the next worker's check-in is unsent, so it must answer false and delete
      // nothing.
      cleared = asleep.then(clearWhenSent);
      return cleared;
    },
  });
  time.callLimitMs = 400;
  await session().logout();
  time.callLimitMs = patience;
  await signIn(ANDREI);
  const visit = await recordVisit({ workerId: ANDREI, checkIn: hoursAgo(3), checkOut: null });
  wakeUp();
  expect(await cleared).toBe(false);
  await sendEverything();
  expect(isOnServer(visit)).toBe(true);
});
