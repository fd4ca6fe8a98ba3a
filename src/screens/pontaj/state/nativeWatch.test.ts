/*
 * Runs NativeWatch against a mocked attendance core. Each test begins with Bogdan signed in, a
 * started watch and 'first' already read; afterwards the watch is stopped so that its timers do
 * not outlive the test.
 */
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { NativeWatch } from './nativeWatch';

let watch: NativeWatch;
let stop: () => void;
const projection = jest.spyOn(attendanceCoreModule, 'getUiProjection');
const shownSite = () => watch.store.getState().projection?.siteName;

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  signInAs(BOGDAN);
  jest.spyOn(attendanceCoreModule, 'getHealthSnapshot').mockResolvedValue({});
  jest.spyOn(attendanceCoreModule, 'getSiteCacheGeometries').mockRejectedValue(new Error('unreadable'));
  // A new object for each call, so the identity check below proves that an equal answer was not
  // stored again.
  projection.mockImplementation(async () => ({ siteName: 'first' }));
  watch = new NativeWatch();
  stop = watch.start();
  await watch.refresh();
});
afterEach(() => stop());

test('the same answer again draws nothing, and a failed one leaves the last', async () => {
  const held = watch.store.getState().projection;
  await watch.refresh();
  projection.mockRejectedValue(new Error('busy'));
  await watch.refresh();
  expect(held).toEqual({ siteName: 'first' });
  expect(watch.store.getState().projection).toBe(held);
});

test.each([
  ['another worker has signed in', () => signInAs(CARMEN), 'first'],
  ['the screen was left', () => stop(), undefined],
])('an answer that comes after %s is dropped', async (_, meanwhile, shown) => {
  projection.mockResolvedValue({ siteName: 'late' });
  // Not awaited yet: the run and scope are taken synchronously here, before meanwhile changes one
  // of them.
  const reading = watch.refresh();
  meanwhile();
  await reading;
  expect(shownSite()).toBe(shown);
});
