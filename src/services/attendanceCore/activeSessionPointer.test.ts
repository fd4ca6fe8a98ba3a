/*
 * Checks how the pointer to the open visit is written, read back and forgotten, through the
 * simulated key-value store and by parsing stored text directly. The parsing tables lay one change
 * at a time over a valid pointer and state what must come out. The last two tests cover a lost
 * entry and a store that does not answer.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import {
  ACTIVE_SESSION_STORAGE_KEY,
  type ActiveSession,
  activeSessionPointer,
  buildStoredActiveSessionPayload,
  parseStoredActiveSession,
} from './activeSessionPointer';

/** Half an hour after midnight in Romania. */
const NIGHT = Date.UTC(2024, 6, 1, 21, 30);
const STORED = { workerId: ' w ', projectId: 'p', projectName: 'P', checkInTime: NIGHT };
/**
 * What reading STORED must give: the worker id trimmed, and the missing day worked out from the
 * check-in. 21:30 UTC on 1 July is 00:30 on 2 July in Romania, so a UTC day would be wrong here.
 */
const SESSION: ActiveSession = { ...STORED, workerId: 'w', date: '2024-07-02' };

test('keeps an open visit with its kind, and forgets it', async () => {
  const location = { latitude: 44, longitude: 26 };
  const session = { ...SESSION, checkInLocation: location, offlineV2EntryId: 'e', declaredPlacement: 'pocket' };
  await activeSessionPointer.write(buildStoredActiveSessionPayload(session));
  expect(JSON.parse((await keyValue.getItem(ACTIVE_SESSION_STORAGE_KEY))!)).toEqual({
    ...session,
    pointerSourceKind: 'offline_v2_mirror',
  });
  // The kind comes back beside the session and not inside it, because parsing copies only the
  // fields it knows.
  expect(await activeSessionPointer.read()).toEqual({ session, pointerKind: 'offline_v2_mirror' });
  await activeSessionPointer.remove();
  expect(await activeSessionPointer.read()).toEqual({ session: null, pointerKind: null });
});

// Each row gives the stored changes, the changes expected in the session, and the kind. A valid
// stated kind beats the links, even with blanks around it; an unknown one leaves the links to
// decide, and a blank link is none. Faulty optional fields are dropped or derived without losing
// the visit.
test.each<[object, object, string]>([
  [{}, {}, 'legacy'],
  [{ offlineV2SessionId: 's' }, { offlineV2SessionId: 's' }, 'offline_v2_mirror'],
  [{ offlineV2EntryId: 'e', pointerSourceKind: ' legacy ' }, { offlineV2EntryId: 'e' }, 'legacy'],
  [{ offlineV2EntryId: ' ', pointerSourceKind: 'other' }, {}, 'legacy'],
  [{ checkInTime: `${NIGHT}`, date: ' ' }, {}, 'legacy'],
  [{ date: '2024-06-30', projectName: 42 }, { date: '2024-06-30', projectName: '' }, 'legacy'],
  [{ checkInLocation: { latitude: '44', longitude: 26 }, boundaryPhase: 7, extra: 1 }, {}, 'legacy'],
])('reads a stored pointer with %j', (stored, expected, pointerKind) => {
  expect(parseStoredActiveSession(JSON.stringify({ ...STORED, ...stored }))).toEqual({
    session: { ...SESSION, ...expected },
    pointerKind,
  });
});

// Either the text is no JSON object, or one of the three required fields is unusable.
test.each([
  null,
  '',
  '{"workerId"',
  '[]',
  '7',
  ...[{ workerId: ' ' }, { projectId: 5 }, { checkInTime: null }, { checkInTime: ' ' }, { checkInTime: true }].map(
    (fault) => JSON.stringify({ ...STORED, ...fault }),
  ),
])('takes %s for no pointer', (text) => {
  expect(parseStoredActiveSession(text)).toEqual({ session: null, pointerKind: null });
});

test('without the ledger, a pointer outlives the loss of its place in the key-value store', async () => {
  // The flag is asked on each call, so switching it off here makes the pointer go to several
  // places.
  process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'off';
  await activeSessionPointer.write(SESSION);
  await keyValue.removeItem(ACTIVE_SESSION_STORAGE_KEY);
  expect(await activeSessionPointer.read()).toEqual({ session: SESSION, pointerKind: 'legacy' });
  // Has to clear every place, or the next read would bring the closed visit back.
  await activeSessionPointer.remove();
  expect(await activeSessionPointer.read()).toEqual({ session: null, pointerKind: null });
  delete process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED;
});

test('a silent store keeps nobody waiting for the pointer', async () => {
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'hang' }]);
  // The expectation is attached before time moves on, so the rejection finds a handler waiting.
  const reading = expect(activeSessionPointer.read()).rejects.toThrow('storage_timeout');
  // Lets the read get as far as setting its time limit before the simulated clock passes those ten
  // seconds.
  await new Promise(setImmediate);
  await phone.time.advance(10_000);
  await reading;
  phone.storage.setFaults([]);
});
