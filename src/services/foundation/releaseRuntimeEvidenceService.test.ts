/*
 * Drives one log service against the simulated phone's files and reads the JSON lines back to see
 * what survived. The tests share that service along with its waiting events and its timer, so each
 * starts from a flush and a removed folder. Between them they cover the debounce, the limit of 200
 * lines, the shape of a line and a failing read.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { ReleaseRuntimeEvidenceService } from './releaseRuntimeEvidenceService';

const FOLDER = `${files.documentsDirectory()}diagnostics/`;
const FILE = `${FOLDER}release-runtime-events-v1.jsonl`;

const service = new ReleaseRuntimeEvidenceService();
const numbers = async () =>
  (await files.readText(FILE))
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line).number);

function appendMany(first: number, last: number) {
  for (let number = first; number <= last; number += 1) void service.append({ event: 'pass', number });
}

beforeEach(async () => {
  phone.storage.setFaults([]);
  // Comes after the faults are cleared, since a failed read would put the events back in memory,
  // and before the removal, since it may write the file anew.
  await service.flush('between tests');
  await files.remove(FOLDER);
});

test('a burst is written once, a second after its last event, and the file keeps the newest 200', async () => {
  // These three stay real so that promise work can go on while the clock is held.
  jest.useFakeTimers({ doNotFake: ['nextTick', 'setImmediate', 'queueMicrotask'] });
  const writeText = jest.spyOn(files, 'writeText');
  const flush = jest.spyOn(service, 'flush');
  appendMany(1, 249);
  jest.advanceTimersByTime(999);
  appendMany(250, 250);
  jest.advanceTimersByTime(999);
  // 1998 ms have passed since the first events but only 999 since event 250, which restarted the
  // delay.
  expect(flush).not.toHaveBeenCalled();
  jest.advanceTimersByTime(1);
  // The timer drops the promise of its flush, so the spy's record is the only way to wait for the
  // write.
  await flush.mock.results[0]!.value;
  jest.useRealTimers();
  expect(await numbers()).toEqual(Array.from({ length: 200 }, (_, index) => index + 51));
  expect(writeText).toHaveBeenCalledTimes(1);
  writeText.mockRestore();

  appendMany(251, 300);
  // Not awaited: this flush has taken 251 to 300 already, and 301 and 302 fall to the next one,
  // which writes after it.
  void service.flush('one');
  appendMany(301, 302);
  await service.flush('other');
  expect((await numbers()).slice(-3)).toEqual([300, 301, 302]);
  expect(await numbers()).toHaveLength(200);
});

test('an event keeps its own time when that is a number, and the order of its fields', async () => {
  await files.makeDirectory(FOLDER);
  await files.writeText(FILE, '\n  {"old":1}  \n\n');
  await service.append({ event: 'a', timestamp: 5, z: 1 });
  // A time that is no finite number is replaced by the phone's clock, yet the field keeps its
  // place between "event" and "z".
  await service.append({ event: 'b', timestamp: 'soon', z: 1 });
  await service.flush('test');
  const [old, own, given] = (await files.readText(FILE)).split('\n');
  expect([old, own]).toEqual(['{"old":1}', '{"event":"a","timestamp":5,"z":1}']);
  expect(given).toMatch(/^\{"event":"b","timestamp":\d{13},"z":1\}$/);
});

test('a file that cannot be read for a while keeps its events and gets the new ones later', async () => {
  appendMany(1, 2);
  await service.flush('test');
  phone.storage.setFaults([{ store: 'files', operation: 'read', effect: 'fail' }]);
  appendMany(3, 4);
  // The failed read puts 3 and 4 back at the front of the waiting events, which is why they later
  // precede 5.
  await service.flush('test');
  phone.storage.setFaults([]);
  expect(await numbers()).toEqual([1, 2]);
  appendMany(5, 5);
  await service.flush('test');
  expect(await numbers()).toEqual([1, 2, 3, 4, 5]);
});
