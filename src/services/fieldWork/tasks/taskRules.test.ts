/*
 * Checks the rules behind a task's report: how hours are read and written, what a photo's type is,
 * how an online change falls back to the copy on the phone, and which checklist is shown and may
 * be saved. The hour and checklist cases call plain functions. The change cases run the real
 * fallback and the real network monitor against a simulated phone, with the record, the end of the
 * call and the online mutation passed in as stand-alone functions. The simulated network is shared
 * by the tests, so its state has to be put back after each one.
 */
import { phone } from '@simulator/testing/phone';
import { SessionLeft } from '@/services/foundation/callAs';
import { networkLoss } from '@/services/foundation/callFailure';
import { lucrarePhotoMime } from './lucrarePhoto';
import {
  createConfirmedNetworkLossMonitor,
  isStrictTaskMutationNetworkError,
  runTaskSessionMutationWithFallback,
} from './taskMutation';
import { readTaskStepsSnapshot, stepsPayload, type TaskStepsSources, taskStepsPresentation } from './taskSteps';
import { formatWorkHoursInput, parseWorkHoursInput, reportedHours, workHoursWords } from './workHours';

test('hours are read and written as workers say them', () => {
  // A colon is followed by minutes and a comma or point by a decimal part: "7:5" is 7 × 60 + 5 =
  // 425, while "7,5" is 7.5 × 60 = 450.
  const minutes = { '7:30': 450, '7:5': 425, '24:00': 1440, '7,5': 450, '7.25': 435, '7,05': 423, ' 8 ': 480, '0': 0 };
  for (const [text, expected] of Object.entries(minutes))
    expect([text, parseWorkHoursInput(text)]).toEqual([text, expected]);
  // Filtering for what was accepted names the offending text when the test fails. "24,5" has a
  // valid form but comes to 1470 minutes, more than a day.
  expect(
    ['7:60', '7:75', '24:01', '24,5', '100', '7.', ',5', '-1', '7 30', ''].filter(
      (text) => parseWorkHoursInput(text) !== null,
    ),
  ).toEqual([]);
  // Rounding comes before the split into hours, so 59.6 gives "1:00" and not "0:60".
  expect([2000, -5, 59.6].map(formatWorkHoursInput)).toEqual(['24:00', '0:00', '1:00']);
  expect([0, 60, 425, -3].map(workHoursWords)).toEqual(['0 min', '1 h', '7 h 05', '0 min']);
  // The free field takes decimals only, so "7:30" is unreadable there. A blank text is no error:
  // it gives a report without hours.
  expect(['4,5', '10001', '7:30', ' '].map((text) => reportedHours(text, true))).toEqual([
    { actualHours: 4.5 },
    null,
    null,
    {},
  ]);
});

test('a photo’s type follows its name', () => {
  // The query after the name and the case of the ending do not count. An ending such as heic, or
  // none, falls back to JPEG.
  expect(['a.PNG?x=1.jpg', 'a.webp', 'a.heic', 'a'].map(lucrarePhotoMime)).toEqual([
    'image/png',
    'image/webp',
    'image/jpeg',
    'image/jpeg',
  ]);
});

describe('a change of a task', () => {
  // A monitor hears the present state when it subscribes, so a phone left offline would end the
  // next test's call as lost.
  afterEach(() => phone.network.connect());

  // The match is strict: one added full stop, or a `data` field on the error, makes it an ordinary
  // failure. A bare object counts by its code, but not by its message.
  test.each<[unknown, boolean]>([
    [new Error('TypeError: Network request failed'), true],
    [new Error('Network request failed.'), false],
    [{ code: ' etimedout ' }, true],
    [Object.assign(new Error('Network request failed'), { data: {} }), false],
    ['fetch failed', true],
    [{ message: 'fetch failed' }, false],
    [new Error('WebSocket closed with code 1006: gone'), true],
    [new Error('WebSocket closed with code '), false],
  ])('%p counts as a lost network: %p', (error, expected) => {
    expect(isStrictTaskMutationNetworkError(error)).toBe(expected);
  });

  // With `isStored` false the record has no id: `endCall` is then skipped, and a lost network has
  // to reach the caller as an error.
  const run = (runCanonical: () => Promise<unknown>, isStored = true) => {
    const recordEvent = async () =>
      isStored ? { status: 'recorded' as const, id: 'e' } : { status: 'no_session' as const };
    const endCall = jest.fn(async () => undefined);
    const networkLossMonitor = createConfirmedNetworkLossMonitor;
    return {
      endCall,
      result: runTaskSessionMutationWithFallback({ runCanonical, recordEvent, endCall, networkLossMonitor }),
    };
  };
  const unanswered = () => Promise.reject(networkLoss('silent', 'ETIMEDOUT'));

  test('is queued when nobody answers, and is called saved only when the phone has it', async () => {
    const saved = run(unanswered);
    await expect(saved.result).resolves.toEqual({ status: 'saved_local' });
    expect(saved.endCall.mock.calls).toEqual([['e', 'unanswered']]);
    await expect(run(unanswered, false).result).rejects.toThrow('silent');
  });

  test('is saved at once when the network goes during the call', async () => {
    // This call never settles, so only the monitor can end the race.
    const silent = () => new Promise(() => undefined);
    const saved = run(silent);
    // `run` has returned at its first await, before the monitor exists. The loss is noticed
    // because a new listener is told the present state.
    phone.network.disconnect();
    await expect(saved.result).resolves.toEqual({ status: 'saved_local' });
    expect(saved.endCall.mock.calls).toEqual([['e', 'unanswered']]);
    // The phone is still offline here. With nothing stored, the monitor's own error is passed on.
    await expect(run(silent, false).result).rejects.toThrow('The Internet connection appears to be offline');
  });

  test('waits for its worker when a colleague has signed in before it could be sent', async () => {
    // A session that was left counts as unanswered, not as refused, so the stored change is kept
    // for its owner.
    const { result, endCall } = run(() => Promise.reject(new SessionLeft()));
    await expect(result).resolves.toEqual({ status: 'saved_local' });
    expect(endCall.mock.calls).toEqual([['e', 'unanswered']]);
  });

  test('is not queued when the backend refuses it', async () => {
    // An answer from the backend is final even though the phone holds a record: the record is
    // ended as refused and the error is thrown on.
    const { result, endCall } = run(() => Promise.reject(new Error('task_state_conflict')));
    await expect(result).rejects.toThrow('task_state_conflict');
    expect(endCall.mock.calls).toEqual([['e', 'refused']]);
  });
});

describe('steps', () => {
  const item = (id: string) => ({ id, text: id, checked: false, required: true });
  // Lists are compared by their binding and not by their name, so `name` can tell which source was
  // shown while `templateVersion` alone makes two lists differ.
  const list = (name: string, templateVersion = '1') => ({
    name,
    items: [item('b'), item('a')],
    binding: { version: 1, templateId: 't', templateVersion, taskRevision: '1', baseSubmissionId: null },
  });

  test('a list is taken whole or refused, and only a whole one can be saved', () => {
    // Only 60 of the 70 items are kept, but all 70 count as missing. The binding is dropped, which
    // is what later stops the cut list from being saved.
    const long = readTaskStepsSnapshot({ ...list('x'), items: Array.from({ length: 70 }, (_, at) => item(`${at}`)) })!;
    expect([long.items.length, long.missingRequired, long.binding]).toEqual([60, 70, null]);
    expect(readTaskStepsSnapshot({ ...list('x'), items: [item('a'), item('a')] })).toBeNull();
    expect(readTaskStepsSnapshot({ ...list('x'), items: [{ ...item('a'), checked: 'true' }] })).toBeNull();

    const steps = readTaskStepsSnapshot(list('x'))!;
    // The ids come out sorted whatever the order of the ticks, and the missing count is worked out
    // anew from them.
    expect(stepsPayload(steps, ['b', 'a'], 4)).toMatchObject({
      checkedItemIds: ['a', 'b'],
      stepsSnapshot: { missingRequired: 0 },
    });
    // The number of ticked items must equal the number of ids: "a" twice ticks one item for two
    // ids, and "c" ticks none. The long list fails for want of a binding.
    expect([stepsPayload(steps, ['a', 'a'], 4), stepsPayload(steps, ['c'], 4), stepsPayload(long, [], 4)]).toEqual([
      null,
      null,
      null,
    ]);
  });

  const snapshot = (taskSteps: unknown, serverRevision = 1) => ({
    payload: { taskSteps },
    serverRevision,
    deletedAt: null,
  });
  const action = (state: 'pending' | 'done' | 'dead_letter', serverReceiptStatus: 'rejected' | null = null) => ({
    state,
    serverReceiptStatus,
    payload: { stepsSnapshot: list('saved'), taskBaseRevision: 1 },
  });
  const rejected = action('dead_letter', 'rejected');

  // Each row gives the changed sources, then the phase, the name of the list shown and whether it
  // can be edited. In the row with revision 2, the live list equals the saved one while the
  // phone's copy differs and is newer than base revision 1, so the copy is shown.
  test.each<[Partial<TaskStepsSources>, string, string | undefined, boolean]>([
    [{}, 'cached', 'cached', true],
    [{ blocked: true, live: list('live') }, 'ready', 'live', false],
    [{ live: null }, 'none', undefined, false],
    [{ snapshot: null }, 'unavailable', undefined, false],
    [
      { snapshot: { ...snapshot(list('cached')), deletedAt: 5 }, action: action('pending') },
      'unavailable',
      undefined,
      false,
    ],
    [{ action: action('pending') }, 'pending', 'saved', false],
    [{ action: rejected }, 'attention', 'saved', false],
    [{ action: action('dead_letter'), live: list('live', '2') }, 'attention', 'saved', false],
    [{ action: rejected, live: list('live', '2') }, 'changed', 'live', true],
    [{ action: rejected, live: list('live'), snapshot: snapshot(list('cached', '2'), 2) }, 'changed', 'cached', true],
    [{ action: action('done') }, 'received', 'saved', false],
    [{ action: action('done'), live: list('live', '2') }, 'received', 'live', true],
  ])('case %#', (sources, ...expected) => {
    // `live` is left out on purpose: undefined means no answer yet, whereas null means that there
    // is no list.
    const base = { loaded: true, error: false, snapshot: snapshot(list('cached')), action: null, blocked: false };
    const { phase, steps, editable } = taskStepsPresentation({ ...base, ...sources });
    expect([phase, steps?.name, editable]).toEqual(expected);
  });
});
