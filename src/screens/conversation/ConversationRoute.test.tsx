/*
 * Drives the whole conversation screen on a simulated phone. Server mutations and actions fail,
 * and the inbox query answers with a single office message, so what the worker sends is looked for
 * in the phone's own store. The fake query reads `threadId` and `intent` at each call, so a test
 * sets them before it opens the screen. Each test has a thread of its own, which keeps messages
 * stored by one out of the results of another.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { router, useLocalSearchParams } from 'expo-router';
import { Image } from 'react-native';
import { camera } from '#platform/camera';
import { clock } from '#platform/clock';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { type MediaManifest, mobileAgentV1Store, type WorkerInboxItem } from '@/database/mobileAgentV1';
import { CAMERA_FOLDER } from '@/platform/camera/sealedPhotos';
import { alertService } from '@/services/feedback/alertService';
import { convex } from '@/services/foundation/convex';
import { getRelease1Session, recordMobileAgentRelease1NotificationOpened } from '@/services/mobileAgent/bridge';
import { type NewNotification, notificationFeed, registerAgentOpenedRecorder } from '@/services/notifications';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { ConversationRoute } from './ConversationRoute';
import * as rules from './conversationRules';

// No navigator runs here. The parameters come from each test, `back` is only watched, and Redirect
// is drawn as a plain element of that name.
jest.mock('expo-router', () => ({
  router: { canGoBack: () => true, back: jest.fn() },
  useLocalSearchParams: jest.fn(),
  Redirect: 'Redirect',
}));
// The rules stay as they are. Only beginsDay is wrapped, so that its calls can be counted as a
// sign that messages are drawn.
jest.mock('./conversationRules', () => {
  const actual = jest.requireActual('./conversationRules');
  return { ...actual, beginsDay: jest.fn(actual.beginsDay) };
});

const OF_OFFICE = { direction: 'outbound', authorKind: 'supervisor', status: 'seen', intent: 'message', createdAt: 1 };
/**
 * Used to make only the writing of drafts fail.
 */
const DRAFT_KEY = '@conversation_draft_v1';
/**
 * The counter only rises, so thread ids do not repeat within this run.
 */
let [threadId, intent, threads] = ['', '', 0];

jest.spyOn(convex, 'mutation').mockRejectedValue(new Error('Server Error'));
jest.spyOn(convex, 'action').mockRejectedValue(new Error('Server Error'));
// Queries other than the inbox fail. The cast is needed because one answer stands in for the
// result type of any query.
jest.spyOn(convex, 'query').mockImplementation(async (name) => {
  if (!name.endsWith('listInboxForSession')) throw new Error('Server Error');
  const messages = [{ ...OF_OFFICE, _id: 'asked', threadId, intent, body: 'Bună' }];
  return { enabled: true, hasMore: false, thread: { _id: threadId }, messages } as never;
});

const input = () => screen.getByLabelText('Răspuns pentru coordonator');
/**
 * Lists the session's media but keeps only the current `threadId`. A test that moves to another
 * conversation must set the variable back before it looks for what was captured in the first.
 */
const captured = async () =>
  (await mobileAgentV1Store.listMediaManifests((await getRelease1Session())!)).filter(
    (one) => one.threadId === threadId,
  );

/**
 * Ready only when the office's message is shown and the draft has been recovered, so that later
 * typing does not meet a recovery still under way.
 */
async function open(): Promise<void> {
  await showSignedIn(<ConversationRoute />);
  await screen.findByText('Bună');
  await waitUntilGone(() => screen.queryAllByText('Se recuperează ciorna…'));
}

/**
 * Waits until the draft is no longer being saved, because the send button stays disabled until
 * then.
 */
async function type(text: string): Promise<void> {
  fireEvent.changeText(input(), text);
  await waitUntilGone(() => screen.queryAllByText('Se salvează ciorna…'));
}

/**
 * The time may advance only once the recording is shown; otherwise it would pass before the
 * recording began.
 */
async function recordFor(ms: number): Promise<void> {
  await press('Înregistrează notă vocală');
  await screen.findByText(/^Se înregistrează/);
  await act(() => phone.time.advance(ms));
}

/** He taps twice and takes his picture, and nobody hears of it. */
async function openAndDieBehindCamera(button: string): Promise<void> {
  await open();
  const takePhoto = jest.spyOn(camera, 'takePhoto').mockResolvedValue(null);
  // The first call never settles, as when the application ends behind the camera. A second call
  // would get null from the default above.
  takePhoto.mockReturnValueOnce(new Promise(() => undefined));
  const found = await screen.findByRole('button', { name: button });
  // Both taps fall into one act, so the second comes before a new render could disable the button.
  await act(async () => {
    fireEvent.press(found);
    fireEvent.press(found);
  });
  await waitFor(() => expect(takePhoto).toHaveBeenCalled());
  takePhoto.mockRestore();
  screen.unmount();
  // The picture is left only after the screen is gone, so no waiting call receives it.
  await phone.camera.leavePicture();
}

beforeEach(() => {
  threads += 1;
  [threadId, intent] = [`thread-${threads}`, 'message'];
  // The id arrives as an array and with blanks around it, while the tests look up stored media
  // under the bare id. It therefore has to be unwrapped and trimmed on the way.
  jest.mocked(useLocalSearchParams).mockReturnValue({ threadId: [` ${threadId} `] });
  // Clears storage faults that a failed test may have left behind.
  phone.storage.setFaults([]);
  phone.permissions.set('camera', 'granted');
  phone.permissions.set('microphone', 'granted');
});

test('a task’s conversation keeps the office’s words when the network goes', async () => {
  // Opened by its subject, without a thread id.
  jest.mocked(useLocalSearchParams).mockReturnValue({ subjectType: 'task', subjectId: `task-${threads}` });
  await open();
  act(() => phone.network.disconnect());
  await type('Vin');
  await press('Trimite răspunsul');
  await waitFor(() => expect(input().props.value).toBe(''));
  await screen.findByText('Vin');
  expect(screen.getByText('Bună')).toBeOnTheScreen();
  phone.network.connect();
});

test('an answer to the message that a notice names goes to its conversation, also when it arrives after the page', async () => {
  const [messageId, body, answer] = [`named-${threads}`, 'Vii mâine?', 'Da'];
  jest.mocked(useLocalSearchParams).mockReturnValue({ messageId });
  await open();
  // From here on the query answers for the notice's thread, and the inbox below contains the named
  // message. The page was already open before either existed.
  threadId = `of-notice-${threads}`;
  const message = { messageId, threadId, body, kind: 'message', payload: {}, receivedAt: clock.now() };
  const inbox = jest.spyOn(mobileAgentV1Store, 'listInbox').mockResolvedValue([message as WorkerInboxItem]);
  // Moves the time on by 15 seconds per attempt until the page has read its inbox again and shows
  // the message.
  await waitFor(async () => {
    await act(() => phone.time.advance(15_000));
    screen.getByText(body);
  });
  await type(answer);
  await press('Trimite răspunsul');
  await waitFor(() => expect(input().props.value).toBe(''));
  const replies = await mobileAgentV1Store.listWorkerReplies((await getRelease1Session())!, { threadId });
  inbox.mockRestore();
  // The reply must refer to the message that the notice named, not to 'asked', which stood on the
  // page first.
  expect(replies).toMatchObject([{ body: answer, context: { replyToMessageId: messageId } }]);
});

test('what he reads on its page is no news on the home screen any more, and the office hears that he has read it', async () => {
  phone.application.setState('active');
  signInAs(BOGDAN);
  const told = jest.spyOn(mobileAgentV1Store, 'recordNotificationOpened');
  // Both notices name the same thread, but only 'asked' is a message on the page. 'elsewhere' must
  // stay unread, which shows that the message id decides and not the thread.
  const news = (messageId: string): NewNotification => ({
    ...{ id: messageId, type: 'announcement', title: 'Mesaj nou', accent: 'blue' },
    receiptTarget: { kind: 'mobile_agent_message', messageId, threadId, commandId: `command-${messageId}` },
  });
  registerAgentOpenedRecorder(recordMobileAgentRelease1NotificationOpened);
  await open();
  await notificationFeed.appendNotifications([news('asked'), news('elsewhere')]);
  await act(() => useNotificationStore.getState().refresh());
  const unread = () => useNotificationStore.getState().items.filter(({ read }) => !read);
  await waitFor(() => expect(unread().map(({ id }) => id)).toEqual(['elsewhere']));
  await waitFor(() => expect(told.mock.calls.map(([{ messageId }]) => messageId)).toEqual(['asked']));
});

test('the office hears once of each message that he reads, also from a phone that cannot note it', async () => {
  phone.application.setState('active');
  signInAs(BOGDAN);
  // Spying on a method that is already spied on returns the same spy, so calls from an earlier
  // test are cleared first.
  const told = jest.spyOn(mobileAgentV1Store, 'recordNotificationOpened').mockClear();
  registerAgentOpenedRecorder(recordMobileAgentRelease1NotificationOpened);
  await open();
  await notificationFeed.appendNotifications([
    {
      ...{ id: `full-${threadId}`, type: 'announcement', title: 'Mesaj nou', accent: 'blue' },
      receiptTarget: { kind: 'mobile_agent_message', messageId: 'asked', threadId, commandId: 'command-full' },
    },
  ]);
  // Marking as read now does nothing, so the notice comes back unread at each refresh. After 1 + 5
  // refreshes the office must still have heard only once.
  const cannotNote = jest.spyOn(notificationFeed, 'markRead').mockResolvedValue(undefined);
  await act(() => useNotificationStore.getState().refresh());
  for (let round = 0; round < 5; round += 1) await act(() => useNotificationStore.getState().refresh());
  cannotNote.mockRestore();
  expect(told).toHaveBeenCalledTimes(1);
});

test('typing draws no message anew, and the draft is its worker’s alone', async () => {
  await open();
  // Cleared after opening, so the first drawing of the messages does not count.
  jest.mocked(rules.beginsDay).mockClear();
  await type('Jumătate de');
  expect(rules.beginsDay).not.toHaveBeenCalled();

  act(() => signInAs(CARMEN));
  // The enabled photo button shows that the page is ready for the second worker; only then does an
  // empty input prove that the draft was not carried over.
  await screen.findByRole('button', { name: 'Trimite o fotografie', disabled: false });
  expect(input().props.value).toBe('');
  act(() => signInAs(BOGDAN));
  await screen.findByDisplayValue('Jumătate de');
});

test('a message whose draft could not be cleared is queued once, however often it is sent', async () => {
  await open();
  await type('O dată');
  // Kept before the spy is set, so that other writes can still go through.
  const setItem = keyValue.setItem;
  // Only a write containing an empty text fails, which is the clearing of the draft. The message
  // itself is queued, and the old draft stays behind to be sent a second time.
  const failing = jest
    .spyOn(keyValue, 'setItem')
    .mockImplementation((key, text) =>
      text.includes('"text":""') ? Promise.reject(new Error('full')) : setItem(key, text),
    );
  await press('Trimite răspunsul');
  await screen.findByText(/^Mesajul este salvat pe telefon\. Ciorna/);
  failing.mockRestore();
  screen.unmount();

  await open();
  await press('Trimite răspunsul');
  await waitFor(() => expect(input().props.value).toBe(''));
  const replies = await mobileAgentV1Store.listWorkerReplies((await getRelease1Session())!, { threadId });
  // An expected array must match in length too, so this also proves that the second sending added
  // no reply.
  expect(replies).toMatchObject([{ body: 'O dată', context: { replyToMessageId: 'asked' } }]);
});

test('the office’s answer stands below the message of a phone whose clock is an hour ahead', async () => {
  await open();
  // Puts the server 3,600,000 ms, one hour, behind the phone.
  serverTimeOffsetService.setServerTime(clock.now() - 3_600_000);
  // Fifty minutes before the phone's time. A stamp in server time lies ten minutes below this
  // limit and one in phone time fifty minutes above it, so the duration of the test does not
  // matter.
  const before = clock.now() - 3_000_000;
  await type('Vin?');
  await press('Trimite răspunsul');
  await waitFor(() => expect(input().props.value).toBe(''));
  serverTimeOffsetService.reset();
  const [reply] = await mobileAgentV1Store.listWorkerReplies((await getRelease1Session())!, { threadId });
  expect(reply!.createdAt).toBeLessThan(before);
});

test('a proof photo has the office’s time on a phone whose clock is an hour ahead', async () => {
  intent = 'proof_request';
  await open();
  serverTimeOffsetService.setServerTime(clock.now() - 3_600_000);
  const before = clock.now() - 3_000_000;
  await press('Fotografiază dovada cerută');
  await waitFor(async () => expect(await captured()).toHaveLength(1));
  serverTimeOffsetService.reset();
  const [{ occurredAt, metadata }] = (await captured()) as [MediaManifest];
  const { capturedAt, evidence } = metadata as { capturedAt: number; evidence: { capturedAt: number } };
  // The latest of the three stamps is compared, so a single one taken from the phone's clock fails
  // the test.
  expect(Math.max(occurredAt, capturedAt, evidence.capturedAt)).toBeLessThan(before);
});

test('the worker stays while the draft cannot be stored', async () => {
  await open();
  // Only writes under the draft key fail; the rest of the storage goes on working.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: DRAFT_KEY, effect: 'full' }]);
  await type('Nu pierde');
  await press('Înapoi');
  await screen.findByText(/^Ciorna nu este salvată încă/);
  expect(router.back).not.toHaveBeenCalled();
  // With room again, the same press must save the draft and then leave.
  phone.storage.setFaults([]);
  await press('Înapoi');
  await waitFor(() => expect(router.back).toHaveBeenCalled());
});

test('a voice note ends by itself after two minutes, and one under a second is not kept', async () => {
  await open();
  // The monotonic clock stands still, so the first note has a length of zero however long the
  // steps take.
  const standing = jest.spyOn(clock, 'monotonic').mockReturnValue(clock.monotonic());
  await recordFor(0);
  await press('Oprește și trimite nota vocală');
  await screen.findByText(/^Înregistrează cel puțin o secundă/);
  standing.mockRestore();
  await recordFor(125_000);
  await screen.findByText('Notă vocală');
  // 125 seconds pass, but the note holds 120,000 ms. The single entry also shows that the short
  // note before it was not kept.
  expect(await captured()).toMatchObject([{ mediaKind: 'voice', metadata: { durationMs: 120_000 } }]);
});

test('who goes back in the middle of a voice note is asked before it is lost', async () => {
  const back = jest.mocked(router.back).mockClear();
  // Waits for the question before answering it. Button 0 goes on recording, button 1 gives the
  // note up.
  const answer = async (button: number) => {
    await waitFor(() => expect(alertService.current()?.title).toBe('Renunți la nota vocală?'));
    await act(async () => alertService.current()!.answer(button));
  };
  await open();
  await recordFor(20_000);
  await press('Înapoi');
  await answer(0);
  expect(screen.getByText(/^Se înregistrează/)).toBeOnTheScreen();
  expect(back).not.toHaveBeenCalled();
  // The phone's own back button must ask the same question as the one on the screen.
  act(() => void phone.application.pressBack());
  await answer(1);
  await waitFor(() => expect(back).toHaveBeenCalledTimes(1));
});

test('a finished voice note and a taken photo are kept when the screen closes meanwhile', async () => {
  intent = 'proof_request';
  await open();
  await recordFor(2000);
  // Pressed without waiting, so the screen closes while the note is still being saved.
  fireEvent.press(screen.getByRole('button', { name: 'Oprește și trimite nota vocală' }));
  screen.unmount();
  await waitFor(async () => expect(await captured()).toHaveLength(1));

  await open();
  // The original is kept, because the replacement closes the screen first and then takes the
  // picture with it.
  const takePhoto = camera.takePhoto;
  jest.spyOn(camera, 'takePhoto').mockImplementationOnce((options) => {
    screen.unmount();
    return takePhoto(options);
  });
  await press('Fotografiază dovada cerută');
  await waitFor(async () =>
    expect(await captured()).toMatchObject([
      { mediaKind: 'voice' },
      { mediaKind: 'photo', replyToMessageId: 'asked', metadata: { evidence: { locationState: 'unavailable' } } },
    ]),
  );
});

test.each([
  ['photo', () => press('Fotografiază dovada cerută')],
  [
    'voice',
    async () => {
      await recordFor(2000);
      await press('Oprește și trimite nota vocală');
    },
  ],
])('a %s that a full phone does not take is still there once he has made room', async (mediaKind, make) => {
  intent = 'proof_request';
  await open();
  // One million bytes free is too little for either recording or photo here.
  phone.storage.setFreeBytes(1_000_000);
  const answer = async (button: number) => {
    await waitFor(() => expect(alertService.current()?.title).toBe('Nu e salvată încă'));
    await act(async () => alertService.current()!.answer(button));
  };
  await make();
  await answer(0);
  // The first attempt to save again finds the phone still full, so the question must come back and
  // nothing may be stored yet.
  await waitFor(() => expect(alertService.current()).not.toBeNull());
  expect(await captured()).toEqual([]);
  // Android makes room, too.
  for (const folder of ['Audio', 'ImagePicker']) await files.remove(`${files.cacheDirectory()}${folder}`);
  phone.storage.setFreeBytes(10_000_000_000);
  await answer(0);
  await waitFor(async () => expect(await captured()).toMatchObject([{ mediaKind }]));
  // Once the capture is stored, the question must not appear again.
  expect(alertService.current()).toBeNull();
});

test('a photo behind whose camera the application was ended is sent as of then, where he took it for, once', async () => {
  // Reports a size of 640 by 480 at once instead of reading an image.
  jest.spyOn(Image, 'getSize').mockImplementation((_, tell) => tell?.(640, 480));
  await openAndDieBehindCamera('Trimite o fotografie');
  // Notes the conversation and the time of the picture before an hour passes and another
  // conversation is opened. The photo must still go to the first one, with a time no later than
  // this.
  const [takenIn, before] = [threadId, clock.now()];
  await phone.time.advance(3_600_000);
  threadId = 'another';
  jest.mocked(useLocalSearchParams).mockReturnValue({ threadId });
  await open();
  threadId = takenIn;
  await waitFor(async () => expect(await captured()).toHaveLength(1));
  screen.unmount();
  // Opens the first conversation again, to show that the recovered photo is not sent a second
  // time.
  jest.mocked(useLocalSearchParams).mockReturnValue({ threadId });
  await open();
  const [{ metadata, mediaKind, occurredAt }, ...others] = (await captured()) as [MediaManifest];
  expect([mediaKind, others]).toEqual(['photo', []]);
  expect((metadata as { capturedAt: number }).capturedAt).toBe(occurredAt);
  expect(occurredAt).toBeLessThanOrEqual(before);
});

test('a proof behind whose camera the application was ended is asked for again: nobody knows when he took it', async () => {
  intent = 'proof_request';
  await openAndDieBehindCamera('Fotografiază dovada cerută');
  await open();
  // Unlike an ordinary photo, a proof left behind is not sent with a guessed time. The worker is
  // told to take it again, and nothing is stored.
  await waitFor(() => expect(alertService.current()?.title).toBe('Fă din nou fotografia cerută'));
  act(() => alertService.current()!.answer(0));
  expect(await captured()).toEqual([]);
});

test('a proof that the camera still hands over is not taken for one left behind when he opens another conversation', async () => {
  intent = 'proof_request';
  await open();
  const write = files.writeBytes;
  let handOver = () => {};
  const isReady = new Promise<void>((resolve) => (handOver = resolve));
  // Holds back only writes into the camera folder until handOver is called, so the photo stays
  // between camera and store for as long as the test needs.
  const sealing = jest.spyOn(files, 'writeBytes').mockImplementation(async (...written) => {
    if (written[0].includes(CAMERA_FOLDER)) await isReady;
    return write(...written);
  });
  await press('Fotografiază dovada cerută');
  await waitFor(() => expect(sealing).toHaveBeenCalledWith(expect.stringContaining(CAMERA_FOLDER), expect.anything()));
  const told = jest.spyOn(alertService, 'show');
  const takenIn = threadId;
  threadId = 'another';
  jest.mocked(useLocalSearchParams).mockReturnValue({ threadId });
  // Rerendered, not unmounted: the same screen moves to the other conversation while the photo is
  // still on its way.
  screen.rerender(<ConversationRoute />);
  await screen.findByText('Bună');
  threadId = takenIn;
  handOver();
  await waitFor(async () => expect(await captured()).toHaveLength(1));
  // A message here would mean that the photo still being handed over was mistaken for one left
  // behind.
  expect(told).not.toHaveBeenCalled();
  sealing.mockRestore();
  told.mockRestore();
});

test('what he types, says and photographs stays his when the server renews his session meanwhile', async () => {
  intent = 'proof_request';
  await open();
  await type('Ajung la');
  await recordFor(2000);
  // The token changes in the middle of the recording while the worker stays the same, so the note
  // must still be stored as his.
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  await press('Oprește și trimite nota vocală');
  await waitFor(async () => expect(await captured()).toHaveLength(1));

  const takePhoto = camera.takePhoto;
  // The second renewal falls between taking the photo and keeping it.
  jest.spyOn(camera, 'takePhoto').mockImplementationOnce(async (options) => {
    const photo = await takePhoto(options);
    act(() => useAuthStore.setState({ sessionToken: 'renewed again' }));
    return photo;
  });
  await press('Fotografiază dovada cerută');
  await waitFor(async () => expect(await captured()).toHaveLength(2));
  expect(input().props.value).toBe('Ajung la');
});

test.each([
  ['microphone', 'Înregistrează notă vocală', /^Microfonul nu este permis/],
  ['camera', 'Trimite o fotografie', /^Camera nu este permisă/],
] as const)('a refused %s is named', async (permission, button, complaint) => {
  // Replaces the granted state set before each test. Only an undetermined permission leads to a
  // request, which is then denied.
  phone.permissions.set(permission, 'undetermined');
  phone.permissions.answerRequestsWith('denied');
  await open();
  await press(button);
  await screen.findByText(complaint);
});
