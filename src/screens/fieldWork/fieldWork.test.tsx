/*
 * Runs the list, detail, problem and review screens and the task sheet against a mocked agent
 * bridge, spied server calls and a simulated phone. The bridge's answers are built from `subjects`
 * and `transitions` at each call: a test changes these and calls commit() to make the screens read
 * again. Drafts go through the real draft services, which is how tests leave a page and come back
 * to it. What was sent is read from the calls of the mocks.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { router, useLocalSearchParams } from 'expo-router';
import { type ComponentType, isValidElement } from 'react';
import { Image } from 'react-native';
import { camera, type Photo } from '#platform/camera';
import { clock } from '#platform/clock';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { permissions } from '#platform/permissions';
import { TaskDetailModal } from '@/components/fieldWork/TaskDetailModal';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import type {
  FieldAction,
  FieldSubjectSnapshot,
  FieldSubjectType,
  PendingTaskTransition,
} from '@/database/mobileAgentV1';
import { changeLanguage } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { networkLoss } from '@/services/foundation/callFailure';
import { singleCalls } from '@/services/foundation/callNow';
import { CAPTURES, PHOTO_GONE } from '@/services/foundation/captures';
import { convex } from '@/services/foundation/convex';
import { EnteredDraft, enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import * as bridge from '@/services/mobileAgent/bridge';
import { OFFICE_THREAD_ID } from '@/services/mobileAgent/conversationMessages';
import { conversationDraftService, threadConversationKey } from '@/services/mobileAgent/conversations/draftStore';
import { notificationFeed } from '@/services/notifications/feed';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { officeTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { payloadRows } from './detail/detailRules';
import { TerenDetaliuScreen } from './detail/TerenDetaliuScreen';
import { TerenScreen } from './list/TerenScreen';
import { TerenProblemaScreen } from './problem/TerenProblemaScreen';
import { VerificareScreen } from './review/VerificareScreen';

// Navigation is replaced by spies. The route's parameters come from whatever a test gives
// useLocalSearchParams before it renders.
jest.mock('expo-router', () => ({
  router: { push: jest.fn(), back: jest.fn(), canGoBack: () => true },
  Redirect: () => null,
  useLocalSearchParams: jest.fn(),
}));
jest.mock('expo-router/react-navigation', () => ({
  ...jest.requireActual('expo-router/react-navigation'),
  useNavigation: jest.fn(),
  usePreventRemove: jest.fn(),
}));
jest.mock('@/hooks/useBackendConnected', () => ({ useBackendConnected: () => true }));
jest.mock('@/services/mobileAgent/bridge');
// The rest of the module stays real. The one site has the id 'casa', which is also the site that
// snapshots() gives a subject by default.
jest.mock('@/services/fieldWork/assignedProjects', () => ({
  ...jest.requireActual('@/services/fieldWork/assignedProjects'),
  resolveAssignedWorkerProjects: () => ({ kind: 'ready', projects: [{ id: 'casa', name: 'Casa' }] }),
}));

const agent = jest.mocked(bridge);
/**
 * The inputs in order of the calls. An attempt that the bridge answers with a failure is counted
 * too.
 */
const recorded = () => agent.recordMobileAgentRelease1FieldAction.mock.calls.map(([input]) => input);
const PATIENCE = { timeout: 10_000 };
const sees = (text: string | RegExp) => screen.findByText(text, {}, PATIENCE);
/**
 * Waits for the field first, since many of them appear only after the page has read its subject.
 */
const type = async (label: string, text: string) =>
  fireEvent.changeText(await screen.findByLabelText(label, {}, PATIENCE), text);
/** As the server does daily, at any moment. It takes the old token no more. */
const renewToken = () => useAuthStore.setState({ sessionToken: 'renewed' });
/**
 * Elements that stand in props are written as null, which leaves the drawn tree with its texts and
 * values to be compared.
 */
const drawn = () => JSON.stringify(screen.toJSON(), (_, value) => (isValidElement(value) ? null : value));
/**
 * Changes the worker, the user and the token in one step and keeps the company, so the pages see a
 * colleague and never a half-changed session.
 */
const signInAnother = () =>
  act(() => {
    const workerId = 'another';
    const { user } = useAuthStore.getState();
    useAuthStore.setState({ workerId, user: { ...user!, id: workerId, workerId }, sessionToken: workerId });
  });

/**
 * The fourth entry is the site, which may be left out.
 */
let subjects: [FieldSubjectType, string, object, string?][];
let transitions: PendingTaskTransition[];
const listeners = new Set<() => void>();
/**
 * Tells the subscribers that the store has changed. The set is copied first, as a listener may
 * subscribe or unsubscribe while it is called.
 */
const commit = () => act(() => [...listeners].forEach((listener) => void listener()));

/**
 * The owner is read from the auth store at each call. After signInAnother the same subjects
 * therefore belong to the colleague, and only what is kept for each worker apart can differ.
 */
function snapshots(): FieldSubjectSnapshot[] {
  const { user, workerId } = useAuthStore.getState();
  const kept = {
    companyId: user!.companyId!,
    workerId: workerId!,
    serverRevision: 3,
    deletedAt: null,
    receivedAt: 1,
    updatedAt: 1,
  };
  return subjects.map(([subjectType, subjectId, payload, projectId = 'casa']) => ({
    ...kept,
    subject: { subjectType, subjectId, projectId },
    payload: { ...payload },
  }));
}

/**
 * The parameters are set before rendering, because the screen reads them in its first render.
 */
function showDetail(subjectType: FieldSubjectType, subjectId: string) {
  jest.mocked(useLocalSearchParams).mockReturnValue({ subjectType, subjectId });
  return showSignedIn(<TerenDetaliuScreen />);
}

beforeEach(async () => {
  // This forgets the calls but keeps implementations, so the default answers are set anew below
  // for each test.
  jest.clearAllMocks();
  await changeLanguage('ro');
  // Drafts are kept in storage between mounts, and would otherwise reach the next test.
  await keyValue.multiRemove((await keyValue.getAllKeys()).filter((key) => key.startsWith('@entered_draft')));
  subjects = [['task', 'zid', { title: 'Zid', status: 'in_progress' }]];
  transitions = [];
  jest.mocked(useLocalSearchParams).mockReturnValue({});
  jest
    .spyOn(convex, 'watchQuery')
    .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });
  // 480 minutes are the '8:00' that many tests expect in the hours field.
  jest
    .spyOn(singleCalls, 'query')
    .mockResolvedValue({ steps: null, hours: { pontajMinutes: 480, proposedMinutes: 480 } });
  // Keeps the real contract of a subscription: the returned function removes the listener, so an
  // unmounted page hears no later commit.
  agent.subscribeMobileAgentTaskTransitions.mockImplementation((listener) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  });
  // Looked up at each call, so a test can add or remove a subject while the page is open.
  agent.getMobileAgentRelease1FieldSubject.mockImplementation(
    async (_, id) => snapshots().find(({ subject }) => subject.subjectId === id) ?? null,
  );
  agent.listMobileAgentRelease1FieldSubjects.mockImplementation(async (asked) =>
    snapshots().filter(({ subject }) => subject.subjectType === (asked?.subjectType ?? subject.subjectType)),
  );
  agent.listMobileAgentRelease1FieldActions.mockResolvedValue([]);
  agent.listMobileAgentRelease1StoppedFieldActions.mockResolvedValue([]);
  agent.listMobileAgentRelease1TaskEvents.mockResolvedValue([]);
  // A function and not a fixed value, because tests assign a new array to `transitions`. The
  // progress has the revision of the snapshots, 3.
  agent.listMobileAgentPendingTaskTransitions.mockImplementation(async () => ({
    complete: true,
    rows: transitions,
    progress: snapshots().map(({ subject, serverRevision }) => ({
      taskId: subject.subjectId,
      serverRevision,
      workerState: null,
      workerStateUpdatedAt: null,
    })),
  }));
  agent.readMobileAgentTaskSteps.mockResolvedValue({ snapshot: null, action: null });
  // By default a wake brings nothing new, and a subject that is missing stays missing.
  agent.handleMobileAgentRelease1Wake.mockResolvedValue({ status: 'disabled' });
  agent.getMobileAgentRelease1VerifiedEvidence.mockResolvedValue({
    capturedAt: 1,
    locationState: 'unavailable',
    mockState: 'unknown',
  });
  agent.recordMobileAgentRelease1FieldAction.mockResolvedValue({ status: 'recorded', id: '1' });
  agent.recordMobileAgentRelease1TaskEvent.mockResolvedValue({ status: 'recorded', id: '1' });
});

test('a new task is no news any more once it stands in front of the worker, whichever way he came', async () => {
  const news = { type: 'task_new', title: 'Lucrare nouă', accent: 'blue' } as const;
  // The second notice is the control: a page that marked all news as read would leave an empty
  // list and not 'tavan'.
  const about = (subjectId: string) => ({ ...news, id: subjectId, params: { subjectType: 'task', subjectId } });
  phone.application.setState('active');
  await showDetail('task', 'zid');
  await notificationFeed.appendNotifications([about('zid'), about('tavan')]);
  await act(() => useNotificationStore.getState().refresh());
  const unread = () => useNotificationStore.getState().items.flatMap(({ id, read }) => (read ? [] : id));
  await waitFor(() => expect(unread()).toEqual(['tavan']));
});

test('an action that ran out of attempts holds its task back, and is offered again at the worker’s press', async () => {
  transitions = [
    {
      taskId: 'zid',
      operationId: 'op',
      eventType: 'paused',
      channel: 'field_action',
      state: 'dead_letter',
      occurredAt: 1,
    },
  ];
  await showDetail('task', 'zid');
  await sees('Acțiune neconfirmată');
  expect(screen.queryByText('Trimit spre verificare')).toBeNull();
  // Opening the page must not retry by itself. The press that follows is what passes 'op' on.
  expect(agent.retryMobileAgentRelease1FieldAction).not.toHaveBeenCalled();
  await press('Verifică starea');
  expect(agent.retryMobileAgentRelease1FieldAction).toHaveBeenCalledWith('op');
});

test('a refused report is told in the status line, with what he wrote, and can be corrected or given up', async () => {
  const refused = { taskId: 'zid', state: 'dead_letter', occurredAt: officeTime.now() } as const;
  // The page learns of one report from two sides: the transition tells that it was refused, the
  // task event has the error code and what he wrote. Both are spread from this object, so that
  // they agree on the operation 'op'.
  const report = { ...refused, operationId: 'op', eventType: 'completion_submitted', channel: 'task_event' } as const;
  transitions = [{ ...report, failureDisposition: 'permanent' } as PendingTaskTransition];
  agent.listMobileAgentRelease1TaskEvents.mockResolvedValue([
    {
      ...{ ...report, eventId: 'op', createdAt: 1, lastErrorCode: 'task_revision_stale' },
      payload: { workMinutes: 450, note: 'Colțul din nord' },
    },
  ] as never);
  await showDetail('task', 'zid');
  await sees('Acțiune neconfirmată');
  await sees(/Colțul din nord/);
  screen.getByText('Între timp s-a schimbat ceva pe server.');
  screen.getByText('Nu se retrimite automat. Contactează responsabilul.');
  screen.getByRole('button', { name: 'Verifică starea' });
  screen.getByRole('button', { name: 'Corectează și trimite din nou' });
  screen.getByRole('button', { name: /^Scoate de pe telefon: Raport de lucrare/ });
});

test('a task whose notice was tapped before the phone had it is asked for once, and the page loads meanwhile', async () => {
  let arrive = (_: { status: 'completed' }) => {};
  // The wake stays open until the test calls `arrive`, which leaves time to look at the page while
  // it waits.
  agent.handleMobileAgentRelease1Wake.mockReturnValue(new Promise((resolve) => (arrive = resolve)) as never);
  await showDetail('task', 'sapa');
  // Makes the page read again while the first wake is still open. This second read also finds
  // nothing and has to share that wake.
  await commit();
  await waitFor(() => expect(agent.handleMobileAgentRelease1Wake).toHaveBeenCalled());
  expect(screen.queryByText('Elementul nu mai este activ')).toBeNull();
  subjects.push(['task', 'sapa', { title: 'Șapă', status: 'open' }]);
  await act(() => arrive({ status: 'completed' }));
  await sees('Șapă');

  // The task goes away after it was shown. The page may now say so, and the count below shows that
  // the settled wake is not repeated.
  subjects = [];
  await commit();
  await sees('Elementul nu mai este activ');
  expect(agent.handleMobileAgentRelease1Wake).toHaveBeenCalledTimes(1);
});

test('a link opens no task on a phone whose session is over', async () => {
  await showDetail('task', 'zid');
  await sees('Zid');
  act(() => useAuthStore.setState({ needsReLogin: true }));
  expect(screen.queryByText('Zid')).toBeNull();
  // The store outlives the test, so the flag is put back.
  act(() => useAuthStore.setState({ needsReLogin: false }));
});

test('a problem that was begun is hidden while the session is over, and there again after the next sign-in', async () => {
  await showSignedIn(<TerenProblemaScreen />);
  await type('Titlu scurt', 'Gol fără plasă');
  // The page is hidden by this flag alone; the worker and his draft are still there, which is why
  // the text can return after the sign-in.
  act(() => useAuthStore.setState({ needsReLogin: true }));
  expect(screen.queryByDisplayValue('Gol fără plasă')).toBeNull();
  screen.getByRole('button', { name: 'Autentificare' });
  act(() => signInAs(BOGDAN));
  await screen.findByDisplayValue('Gol fără plasă', {}, PATIENCE);
  await press('Șterge ciorna');
  await press('Șterge ciorna');
});

test('typed hours outlast a read that fails, and do not go along to another task', async () => {
  subjects.push(['task', 'tavan', { title: 'Tavan', status: 'in_progress' }]);
  await showDetail('task', 'zid');
  await type('Ore la lucrarea asta', '7:30');
  // Only the next read fails, so the retry below finds the task again.
  agent.getMobileAgentRelease1FieldSubject.mockRejectedValueOnce(new Error('locked'));
  commit();
  await sees('Nu putem verifica acțiunile salvate.');
  await press('Reîncearcă');
  // With a recording that fails, the form is not cleared, and the call can still be examined.
  agent.recordMobileAgentRelease1FieldAction.mockResolvedValue({ status: 'no_session' });
  await press('Trimit spre verificare');
  await sees('Acțiunea nu a putut fi salvată pe telefon. Verifică spațiul liber și sesiunea.');
  // '7:30' is 7 × 60 + 30 = 450 minutes. The base revision 3 is the serverRevision of the
  // snapshots.
  expect(recorded()).toMatchObject([{ guardPendingTask: true, payload: { workMinutes: 450, taskBaseRevision: 3 } }]);

  // The same tree is drawn again with other parameters, without an unmount. The hours of 'tavan'
  // must then be the proposed 480 minutes, '8:00', and not the '7:30' typed for 'zid'.
  jest.mocked(useLocalSearchParams).mockReturnValue({ subjectType: 'task', subjectId: 'tavan' });
  screen.rerender(<TerenDetaliuScreen />);
  await screen.findByDisplayValue('8:00', {}, PATIENCE);
});

test('a page that stood open all day reports the day’s hours, not those of the morning', async () => {
  const hours = (minutes: number) => ({ steps: null, hours: { pontajMinutes: minutes, proposedMinutes: minutes } });
  const query = jest.spyOn(singleCalls, 'query').mockResolvedValue(hours(5));
  await showDetail('task', 'zid');
  await screen.findByDisplayValue('0:05', {}, PATIENCE);
  // A return to the foreground and a renewed token fall into one act, so the page meets both at
  // once.
  const comeBack = () =>
    act(async () => {
      phone.application.setState('background');
      phone.application.setState('active');
      renewToken();
    });
  // From here no new hours can be read, so what the field shows next depends on what the page does
  // with the old ones.
  query.mockRejectedValue(new Error('no_internet'));
  // As after a photo.
  await comeBack();
  expect(screen.getByLabelText('Ore la lucrarea asta')).toHaveDisplayValue('0:05');

  // Worked out before the clock is replaced: the mock returns this fixed moment and does not call
  // the clock it stands for.
  const evening = clock.now() + 8 * 3_600_000;
  jest.spyOn(clock, 'now').mockImplementation(() => evening);
  await comeBack();
  // Eight hours later the morning's five minutes are emptied although no newer answer came. An
  // empty field is asked for here rather than an old number that could be reported.
  await waitFor(() => expect(screen.getByLabelText('Ore la lucrarea asta')).toHaveDisplayValue(''), PATIENCE);
  expect(screen.queryByText(/Pontajul de azi nu te arată/)).toBeNull();
  query.mockResolvedValue(hours(480));
  await comeBack();
  await screen.findByDisplayValue('8:00', {}, PATIENCE);
});

test.each<[string, FieldSubjectType, string, string]>([
  ['a task’s note', 'task', 'zid', 'Observație sau blocaj'],
  ['a task’s hours', 'task', 'zid', 'Ore la lucrarea asta'],
  ['what was done about a problem', 'issue', 'gol', 'Ce ai făcut ca să o rezolvi?'],
  ['what is said of a machine’s use', 'equipment', 'm', 'Observație opțională'],
])('%s is there when the application is opened again, and no colleague sees it', async (_, subjectType, id, field) => {
  subjects.push(
    ['equipment', 'm', { custodyState: 'held' }],
    ['issue', 'gol', { status: 'reported', ownedByYou: true }],
  );
  await showDetail(subjectType, id);
  const shown = async () => (await screen.findByLabelText(field, {}, PATIENCE)).props.value;
  // '7:15' can be typed both as text and as hours, so one value serves all four fields.
  await type(field, '7:15');
  screen.unmount();
  await showDetail(subjectType, id);
  // The draft is read from storage after the page is mounted, so the field may be empty at first.
  await waitFor(async () => expect(await shown()).toBe('7:15'), PATIENCE);
  signInAnother();
  await act(async () => undefined);
  // The subject is still shown, because snapshots() gives it to whoever is signed in. A '7:15'
  // here would therefore be a draft that passed to the colleague.
  expect(await shown()).not.toBe('7:15');
});

test.each<[string, ComponentType, object, string, readLast: string]>([
  ['a task', TerenDetaliuScreen, { subjectType: 'task', subjectId: 'zid' }, 'Observație sau blocaj', '8:00'],
  ['a machine', TerenDetaliuScreen, { subjectType: 'equipment', subjectId: 'm' }, 'Observație opțională', ''],
  ['a problem', TerenDetaliuScreen, { subjectType: 'issue', subjectId: 'gol' }, 'Ce ai făcut ca să o rezolvi?', ''],
  ['a new problem', TerenProblemaScreen, {}, 'Titlu scurt', ''],
  ['the list', TerenScreen, {}, 'Caută în lucrări și cereri', ''],
])(
  'a renewed token changes nothing that is seen or typed on %s, not for a moment',
  async (_, Page, params, field, readLast) => {
    subjects.push(
      ['equipment', 'm', { custodyState: 'held' }],
      ['issue', 'gol', { status: 'reported', ownedByYou: true }],
    );
    jest.mocked(useLocalSearchParams).mockReturnValue(params as never);
    await showSignedIn(<Page />);
    await type(field, 'zid');
    // `readLast` is a text that comes with a late answer. A picture taken before it stands there
    // would blame the renewed token for that answer's arrival.
    await waitFor(() => expect(drawn().includes(readLast)).toBe(true), PATIENCE);
    await act(async () => undefined);
    const before = drawn();
    // Proves that the typed text is part of what is compared; otherwise the comparisons could pass
    // without it.
    expect(before).toContain('"zid"');
    act(renewToken);
    // Compared twice: at once, which catches a field that empties for a moment, and again after
    // pending work has settled.
    expect(drawn()).toBe(before);
    await act(async () => undefined);
    expect(drawn()).toBe(before);
  },
);

test('a task’s page asks for no photo any more once there is one, also before that is sent', async () => {
  const asked = /^Biroul cere o poză cu lucrarea gata/;
  subjects = [['task', 'zid', { title: 'Zid', status: 'in_progress', requiresPhoto: true }]];
  jest.spyOn(permissions, 'request').mockResolvedValue({ status: 'granted', canAskAgain: true });
  jest.spyOn(camera, 'takePhoto').mockResolvedValue({ uri: 'file:///zid.jpg' } as Photo);
  // Every attempt to send fails, so the photo stays unsent on the phone. The page must stop asking
  // for one all the same.
  jest.spyOn(singleCalls, 'mutation').mockRejectedValue(new Error('Server Error'));
  await showDetail('task', 'zid');
  await screen.findByDisplayValue('8:00', {}, PATIENCE);
  await press('Trimit spre verificare');
  await sees(asked);
  await press('Fă o poză');
  await screen.findByLabelText('Scoate poza 1', {}, PATIENCE);
  await waitUntilGone(() => screen.queryAllByText(asked));

  // It has failed, and he sends it again.
  jest.spyOn(alertService, 'show').mockResolvedValueOnce(1);
  await press('Trimit spre verificare');
  await sees(asked);
  // This attempt fails as well. The request goes because the photos have changed since it was
  // made, not because one was sent.
  await press('Poza nu s-a trimis. Încearcă din nou');
  await waitUntilGone(() => screen.queryAllByText(asked));
});

test('hours that were told before their day was known stand in the field of a task’s page, where they can be corrected', async () => {
  const scope = { ...BOGDAN, form: 'task_hours', subject: 'zid' };
  // Saved without a day. The test then expects the text in the field as it was told, where the
  // worker can see and change it.
  await enteredDrafts.save(scope, { value: { text: '45', day: null } });
  await showDetail('task', 'zid');
  await screen.findByDisplayValue('45', {}, PATIENCE);
  // The field is emptied first and then filled, so it has to stay in place while it holds nothing.
  for (const text of ['', '4,5']) await type('Ore lucrate (opțional)', text);
  await press('Trimit spre verificare');
  // The decimal comma is understood, and '4,5' is sent as 4.5 in actualHours, not as workMinutes.
  await waitFor(() => expect(recorded()).toMatchObject([{ payload: { actualHours: 4.5 } }]), PATIENCE);
});

test('what he wrote before his task was stopped goes with its report, not with its start, and that is of the day’s work', async () => {
  const status = { status: 'blocked', blockedByIssueId: 'gol', blockedByIssueSettled: true };
  subjects = [['task', 'zid', { title: 'Zid', ...status }]];
  // The note is dated two days back, so that a change of its date after the start can be told from
  // the date it had.
  const meant = { ...NOWHERE, at: officeTime.told(officeTime.now() - 2 * 86_400_000) };
  const scope = { ...BOGDAN, form: 'task_note', subject: 'zid' };
  await enteredDrafts.save(scope, { value: 'Colțul din nord', meant });
  await showDetail('task', 'zid');
  // The faults match the note's draft alone. The recording of the start goes through the mocked
  // bridge and is not touched by them.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'task_note', after: 1, effect: 'full' }]);
  await press('Pornesc lucrarea');
  // Starting the task gives the note a new date and keeps its words, which the next expectation
  // reads from storage.
  await waitFor(async () => expect((await enteredDrafts.load(scope)).meant?.at).not.toBe(meant.at), PATIENCE);
  phone.storage.setFaults([]);
  expect(await enteredDrafts.load(scope)).toMatchObject({ value: 'Colțul din nord' });
  // The phone's copy now shows the task as started, so the page offers the report in place of the
  // start.
  subjects = [['task', 'zid', { title: 'Zid', status: 'in_progress' }]];
  await commit();
  await press('Trimit spre verificare');
  await waitFor(() => expect(recorded()).toHaveLength(2), PATIENCE);
  // The start has neither note nor hours. The note goes with the report, together with the 480
  // minutes of the day.
  expect(recorded().map(({ payload }) => [payload.eventType, payload.note, payload.workMinutes])).toEqual([
    ['started', undefined, undefined],
    ['completion_submitted', 'Colțul din nord', 480],
  ]);
});

test('the defect of a repaired machine is told as what became of it, in English, too', async () => {
  subjects = [['equipment', 'm', { defectState: 'cleared' }]];
  await changeLanguage('en');
  await showDetail('equipment', 'm');
  await sees('Resolved');
  screen.getByText('Defect');
  // The whole result is compared, so a second row or an untranslated label would fail.
  expect(payloadRows(snapshots()[0]!, 'en-GB')).toEqual([{ label: 'Defect', value: 'Resolved' }]);
});

test('a problem can be saved once the tasks of its site stand above the button, which they move', async () => {
  let answer = () => {};
  // The tasks of the site are held back until `answer` is called, which keeps the form in the
  // state before they are known.
  agent.listMobileAgentRelease1FieldSubjects.mockReturnValue(
    new Promise((resolve) => (answer = () => resolve(snapshots()))),
  );
  await showSignedIn(<TerenProblemaScreen />);
  await type('Titlu scurt', 'Gol');
  await type('Ce s-a întâmplat?', 'Fără plasă');
  const save = () => screen.getByRole('button', { name: 'Salvează problema' });
  // Both required texts are filled in by now, so what still holds the button back is the list of
  // tasks above it.
  expect(save()).toBeDisabled();
  await act(async () => answer());
  screen.getByText('Privește o lucrare? (opțional)');
  expect(save()).toBeEnabled();
  await press('Șterge ciorna');
  await press('Șterge ciorna');
});

test('a photo and a problem whose token is renewed on their way arrive with the new one', async () => {
  jest.spyOn(permissions, 'request').mockResolvedValue({ status: 'granted', canAskAgain: true });
  jest.spyOn(camera, 'takePhoto').mockImplementation(async () => {
    // The token changes while the camera is open, between the press and the sending. A token
    // remembered at the press would be the old one.
    renewToken();
    return { uri: 'file:///zid.jpg' } as Photo;
  });
  const call = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null);
  await showDetail('task', 'zid');
  await press('Fă o poză');
  await waitFor(() => expect(call).toHaveBeenCalled(), PATIENCE);
  expect(call.mock.calls[0]![1]).toMatchObject({ taskId: 'zid', sessionToken: 'renewed' });

  screen.unmount();
  await showSignedIn(<TerenProblemaScreen />);
  await type('Titlu scurt', 'Gol');
  await type('Ce s-a întâmplat?', 'Fără plasă');
  // Evidence is collected in the middle of a recording, so the token changes after the press and
  // before the entry is kept. The entry must still be accepted as the same worker's.
  agent.getMobileAgentRelease1VerifiedEvidence.mockImplementationOnce(async () => {
    renewToken();
    return { capturedAt: 1, locationState: 'unavailable', mockState: 'unknown' };
  });
  await press('Salvează problema');
  await sees('Salvată pe telefon');
  expect(recorded()).toMatchObject([{ payload: { title: 'Gol' } }]);
});

test('hours typed into the sheet before the context comes are the ones that are sent', async () => {
  const answers: ((context: object) => void)[] = [];
  jest.spyOn(singleCalls, 'query').mockImplementation(() => new Promise((answer) => answers.push(answer)));
  const send = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null);
  const task = { _id: 'zid', title: 'Zid', status: 'in_progress' };
  await showSignedIn(<TaskDetailModal isOpen onClose={jest.fn()} task={task} />);
  await press('Pregătește raportul');
  await type('Ore lucrate (opțional)', '4,5');
  // The sheet asks two questions. The second is answered by hand below, and the first stays open
  // to the end.
  await waitFor(() => expect(answers).toHaveLength(2), PATIENCE);
  // The context proposes 480 minutes after '4,5' was typed. The proposal must not replace what he
  // wrote.
  await act(async () => answers[1]!({ plannedStartDay: 0, hours: { pontajMinutes: 480, proposedMinutes: 480 } }));
  await sees('Planificată pe 1 ianuarie.');
  await press('Trimite spre verificare');
  await waitFor(() => expect(send).toHaveBeenCalled(), PATIENCE);
  // The arguments are compared whole, so the proposed hours may not appear beside the typed 4.5.
  expect(send.mock.calls.map(([, args]) => args)).toEqual([
    { taskId: 'zid', sessionToken: 'token-of-bogdan', actualHours: 4.5 },
  ]);
});

test('whoever closes a task with hours typed for its report is asked, and goes on or gives them up', async () => {
  jest.spyOn(singleCalls, 'query').mockResolvedValue(null);
  // The first answer, 0, keeps the sheet open with its text; the second, 1, closes it and gives
  // the hours up.
  const ask = jest.spyOn(alertService, 'show').mockResolvedValueOnce(0).mockResolvedValueOnce(1);
  const onClose = jest.fn();
  await showSignedIn(
    <TaskDetailModal isOpen onClose={onClose} task={{ _id: 'zid', title: 'Zid', status: 'in_progress' }} />,
  );
  await press('Pregătește raportul');
  await type('Ore lucrate (opțional)', '4,5');
  await press('Închide');
  expect(ask).toHaveBeenCalledTimes(1);
  screen.getByDisplayValue('4,5');
  expect(onClose).not.toHaveBeenCalled();
  await press('Închide');
  await waitFor(() => expect(onClose).toHaveBeenCalledTimes(1));
  await waitUntilGone(() => screen.queryAllByDisplayValue('4,5'));
});

test('whoever has only looked at a task keeps what he has begun to write on its page, and is not asked', async () => {
  const scope = { ...BOGDAN, form: 'task_note', subject: 'zid' };
  await enteredDrafts.save(scope, { value: 'Lipsește cimentul' });
  jest.spyOn(singleCalls, 'query').mockResolvedValue(null);
  const ask = jest.spyOn(alertService, 'show');
  const onClose = jest.fn();
  await showSignedIn(
    <TaskDetailModal isOpen onClose={onClose} task={{ _id: 'zid', title: 'Zid', status: 'in_progress' }} />,
  );
  // Waits until the draft has been read. Otherwise the sheet could close without a question merely
  // because it did not know of the text yet.
  await act(() => EnteredDraft.of(scope).load());
  await press('Închide');
  expect(ask).not.toHaveBeenCalled();
  expect(onClose).toHaveBeenCalled();
  // Closing without a question must not throw the note away: it belongs to the task's page.
  expect(await enteredDrafts.load(scope)).toMatchObject({ value: 'Lipsește cimentul' });
});

// The page records on the phone and the sheet calls the server, so each row brings its own way to
// read what was sent.
test.each([
  ['page', 'Trimit spre verificare', () => recorded().map(({ payload }) => payload)],
  ['sheet', 'Trimite spre verificare', () => jest.mocked(singleCalls.mutation).mock.calls.map(([, args]) => args)],
])(
  'a report handed in at once on the %s of a task tells no hours that were told of another',
  async (place, button, sent) => {
    jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null);
    subjects.push(['task', 'usa', { title: 'Ușă', status: 'completion_submitted' }]);
    // Another task already has 180 of the day's 480 minutes, which leaves 480 - 180 = 300 for this
    // one.
    const told = { taskId: 'usa', eventType: 'completion_submitted', state: 'done', payload: { workMinutes: 180 } };
    let answer = (_: never) => {};
    // These events are held back, so that the press comes before the page can know of the other
    // report.
    agent.listMobileAgentRelease1TaskEvents.mockReturnValue(new Promise((resolve) => (answer = resolve)));
    if (place === 'page') await showDetail('task', 'zid');
    else {
      const task = { _id: 'zid', title: 'Zid', status: 'in_progress', projectId: 'casa' };
      await showSignedIn(<TaskDetailModal isOpen onClose={jest.fn()} task={task} />);
      await press('Pregătește raportul');
    }
    await screen.findByLabelText('Ore la lucrarea asta', {}, PATIENCE);
    // Pressed without waiting. The report is under way when the events arrive on the next line.
    fireEvent.press(screen.getByRole('button', { name: button }));
    await act(async () => answer([{ ...told, occurredAt: officeTime.now() }] as never));
    // 480 here would mean that the report went out before the hours of the other task were taken
    // off.
    await waitFor(() => expect(sent()).toMatchObject([{ workMinutes: 300 }]), PATIENCE);
  },
);

test('a photo that cannot be sent does not hold the report back for good', async () => {
  jest.spyOn(permissions, 'request').mockResolvedValue({ status: 'granted', canAskAgain: true });
  jest.spyOn(camera, 'takePhoto').mockResolvedValue({ uri: 'file:///deleted.jpg' } as Photo);
  jest.spyOn(singleCalls, 'mutation').mockRejectedValue(new Error('File does not exist'));
  // The answer 0 leaves the report unsent, and 1 lets it go without the photo. Each press asks
  // anew.
  const ask = jest.spyOn(alertService, 'show').mockResolvedValueOnce(0).mockResolvedValueOnce(1);
  await showDetail('task', 'zid');
  await press('Fă o poză');
  await screen.findByLabelText('Poza nu s-a trimis. Încearcă din nou', {}, PATIENCE);
  await press('Trimit spre verificare');
  expect(ask).toHaveBeenCalledTimes(1);
  expect(recorded()).toEqual([]);
  await press('Trimit spre verificare');
  await waitFor(() => expect(recorded()).toMatchObject([{ payload: { workMinutes: 480 } }]), PATIENCE);
});

test('a photo that the office alone has still goes with the report, and is not shown by its id', async () => {
  // The address is the evidence id itself, which names no picture that the phone could draw.
  const photos = [{ uri: 'at-office', evidenceId: 'at-office', state: 'ready' }];
  await enteredDrafts.save({ ...BOGDAN, form: 'photos', subject: 'zid' }, { value: photos });
  await showDetail('task', 'zid');
  await screen.findByLabelText('Poză trimisă', {}, PATIENCE);
  // The photo is counted as sent by its label, while no Image is drawn for it.
  expect(screen.UNSAFE_queryAllByType(Image).length).toBe(0);
  await press('Trimit spre verificare');
  await waitFor(() => expect(recorded()).toMatchObject([{ payload: { evidenceRefs: ['at-office'] } }]), PATIENCE);
});

test('a machine’s hours are offered its own site’s tasks, and saving them keeps an unsent defect', async () => {
  // 'Alta' is on another site and must not be offered. The name and the deadlines have the wrong
  // shape on purpose: the page has to open in spite of them.
  subjects.push(
    ['task', 'alta', { title: 'Alta' }, 'școala'],
    ['equipment', 'm', { name: { bad: 1 }, custodyState: 'held', deadlines: 7 }],
  );
  await showDetail('equipment', 'm');
  await press('Mai multe');
  await type('Ce nu funcționează?', 'Curge ulei');
  fireEvent.press(await sees('Zid'));
  expect(screen.queryByText('Alta')).toBeNull();
  // 24.5 is above the limit of 24 hours, so nothing is recorded, and the chosen task stays for the
  // corrected 7.5.
  await type('Ore', '24,5');
  await press('Salvează utilizarea');
  await sees('Completează ore între 0 și 24 și/sau un consum pozitiv de combustibil.');
  await type('Ore', '7,5');
  await press('Salvează utilizarea');
  const save = await screen.findByRole('button', { name: 'Salvează defectul', disabled: false }, PATIENCE);
  // Two presses before the page is drawn again. The expectation below has one defect, so the
  // second press must have been dropped.
  await act(async () => {
    fireEvent.press(save);
    fireEvent.press(save);
  });
  // The defect was typed before the hours were saved and is still complete afterwards, as each
  // form clears itself alone.
  expect(recorded().map(({ payload }) => payload)).toEqual([
    { hoursUsed: 7.5, taskId: 'zid' },
    { action: 'report', reason: 'Curge ulei' },
  ]);
});

test('the words about a machine that he comes back to can be taken out and written anew', async () => {
  subjects.push(['equipment', 'm', { custodyState: 'held' }]);
  const fields = [
    ['equipment_inspection', 'Ce ai verificat?', { verdict: 'defective', note: 'Frâna' }],
    ['equipment_defect', 'Ce nu funcționează?', { reason: 'Ulei' }],
  ] as const;
  for (const [form, label, value] of fields) {
    const scope = { ...BOGDAN, form, subject: 'm' };
    await enteredDrafts.save(scope, { value });
    await showDetail('equipment', 'm');
    // The field has to survive being empty. If the section closed with its last word, the second
    // text would find no field to go to.
    for (const text of ['', 'Curge ulei']) await type(label, text);
    screen.getByDisplayValue('Curge ulei');
    screen.unmount();
    // Empties the stored draft, so that its text cannot open the section for the next form.
    await enteredDrafts.save(scope, {});
  }
});

test('a machine’s hours are of the office’s day on a phone whose clock is a day ahead', async () => {
  subjects.push(['equipment', 'm', { custodyState: 'held' }]);
  await showDetail('equipment', 'm');
  await press('Mai multe');
  await type('Ore', '7,5');
  // The server is told to be 86,400,000 ms, one day, behind the phone.
  serverTimeOffsetService.setServerTime(clock.now() - 86_400_000);
  // Lies 400 seconds after the server's present moment. That is the margin for the time the test
  // itself takes, and is still far from the phone's own day.
  const yesterday = clock.now() - 86_000_000;
  await press('Salvează utilizarea');
  await waitFor(() => expect(recorded()).toHaveLength(1), PATIENCE);
  // The offset is shared, so it is taken back before the expectation can fail and leave it to
  // other tests.
  serverTimeOffsetService.reset();
  expect(recorded()[0]!.occurredAt).toBeLessThan(yesterday);
});

test('a machine’s handover that was signed offline is not asked for again when its page is opened anew', async () => {
  const event = { eventId: 'e', party: 'recipient', revision: 2 };
  // The machine's copy still has the event as pending. What shows that it was signed is the action
  // below, which has the same event id 'e'.
  subjects.push(['equipment', 'm', { custodyState: 'held', pendingCustodyEvent: event }]);
  const subject = { subjectType: 'equipment', subjectId: 'm' };
  const signed = { operationId: 'op', actionType: 'equipment_custody', subject, state: 'pending' };
  const action = { ...signed, payload: { mode: 'confirm', eventId: 'e' } } as unknown as FieldAction;
  agent.listMobileAgentRelease1FieldActions.mockResolvedValue([action]);
  await showDetail('equipment', 'm');
  await sees('Ai confirmat predarea. Pagina se actualizează la următoarea citire.');
  expect(screen.queryByText('Confirm că l-am primit')).toBeNull();
});

test.each<FieldSubjectType>(['equipment', 'issue', 'document', 'material_request'])(
  'a message about %s that the office refused leaves its page as it was, beside a refused entry',
  async (subjectType) => {
    subjects.push([subjectType, 'm', { title: 'Despre asta', custodyState: 'held' }]);
    // Builds an action that was refused for good, about the same type of subject but with an id
    // that can be chosen.
    const refused = (operationId: string, actionType: string, subjectId: string, payload: object) => ({
      ...{ operationId, actionType, payload, state: 'dead_letter', failureDisposition: 'permanent' },
      ...{ subject: { subjectType, subjectId }, occurredAt: clock.now(), createdAt: clock.now() },
    });
    // Three refused actions, of which one may be shown: the first is a message and not an entry,
    // and the third is about another subject of the same type.
    const actions = [
      refused('1', 'conversation_text', 'm', { text: 'Mai e cineva?' }),
      refused('2', 'equipment_defect', 'm', { reason: 'Pierde ulei' }),
      refused('3', 'equipment_defect', 'other', { reason: 'Cupa joacă' }),
    ] as unknown as FieldAction[];
    agent.listMobileAgentRelease1FieldActions.mockResolvedValue(actions);
    agent.listMobileAgentRelease1StoppedFieldActions.mockResolvedValue(actions);
    await showDetail(subjectType, 'm');
    await sees(/Pierde ulei/);
    expect(screen.queryByText(/Cupa joacă|Mai e cineva/)).toBeNull();
  },
);

test('the next worker sees neither the list nor the review queue, not for a moment', async () => {
  const row = { taskId: 't', title: 'Raportul lui Mihai', photoUrls: [] };
  const query = jest.spyOn(singleCalls, 'query').mockResolvedValue({ rows: [row] });
  // Both screens stand in one tree, so a single change of worker is tried on the two of them at
  // once.
  await showSignedIn(
    <>
      <TerenScreen />
      <VerificareScreen />
    </>,
  );
  await sees('Zid');
  await sees('Raportul lui Mihai');
  await sees('De verificat · 1');
  subjects = [];
  query.mockResolvedValue({ rows: [] });
  signInAnother();
  // Looked at right after the change, before anything is awaited, so rows that stay until the next
  // answer would be caught.
  expect(screen.queryByText(/^(Zid|Raportul lui Mihai|De verificat · 1)$/)).toBeNull();
  await sees('Nimic de verificat acum.');
});

test('reviews that cannot be read are offered to nobody in the list, and told on their own page', async () => {
  // Tells that the server gave its whole list, so the trouble in this test comes from the reviews
  // alone.
  const pull = { status: 'ok', subjectSyncAvailable: true, subjectHasMore: false };
  agent.handleMobileAgentRelease1Wake.mockResolvedValue({ status: 'completed', details: { pull } } as never);
  const query = jest.spyOn(singleCalls, 'query').mockRejectedValue(new Error('Server Error'));
  await showSignedIn(<TerenScreen />);
  await sees('Ce ai de făcut și răspunsurile echipei tale.');
  // The call has to have been made before the missing button means anything.
  await waitFor(() => expect(query).toHaveBeenCalled());
  expect(screen.queryByRole('button', { name: 'De verificat' })).toBeNull();
  screen.unmount();

  await showSignedIn(<VerificareScreen />);
  await sees('Lista nu se poate citi acum. Ai nevoie de semnal, iar serverul trebuie să fie la zi.');
  query.mockResolvedValue({ rows: [] });
  await press('Încearcă din nou');
  await sees('Nimic de verificat acum.');
});

test('who has nothing to review is offered no reviews once the network is back', async () => {
  const pull = { status: 'ok', subjectSyncAvailable: true, subjectHasMore: false };
  agent.handleMobileAgentRelease1Wake.mockResolvedValue({ status: 'completed', details: { pull } } as never);
  const query = jest.spyOn(singleCalls, 'query').mockRejectedValue(networkLoss('offline', 'ENETDOWN'));
  phone.network.disconnect();
  await showSignedIn(<TerenScreen />);
  await sees('Copie offline de pe telefon');
  // The answer is changed before the network returns, so the first question asked after it finds
  // an empty queue.
  query.mockResolvedValue({ rows: [] });
  act(phone.network.connect);
  await sees('Ce ai de făcut și răspunsurile echipei tale.');
  await waitUntilGone(() => screen.queryAllByRole('button', { name: 'De verificat' }));
});

test('the reviews are asked for once when the list opens', async () => {
  const pull = { status: 'ok', subjectSyncAvailable: true, subjectHasMore: false };
  agent.handleMobileAgentRelease1Wake.mockResolvedValue({ status: 'completed', details: { pull } } as never);
  const query = jest.spyOn(singleCalls, 'query').mockResolvedValue({ rows: [] });
  await showSignedIn(<TerenScreen />);
  await sees('Ce ai de făcut și răspunsurile echipei tale.');
  // Counted after the list has shown its usual line, when a second question caused by the first
  // sync would have had its chance.
  expect(query).toHaveBeenCalledTimes(1);
});

test('a problem that waits for the network is in the list', async () => {
  const problem = { operationId: 'op', actionType: 'issue_report', state: 'pending', failureDisposition: null };
  // The action is about the site and no issue exists in `subjects`, so the title in the list can
  // come only from the payload of the waiting action.
  const subject = { subjectType: 'site', subjectId: 'casa' };
  agent.listMobileAgentRelease1FieldActions.mockResolvedValue([
    { ...problem, subject, payload: { title: 'Schela se mișcă' }, occurredAt: clock.now() } as unknown as FieldAction,
  ]);
  await showSignedIn(<TerenScreen />);
  await sees('Pe telefon');
  await screen.findByText(/^Schela se mișcă · /);
  screen.getByText('Se trimite singură când revine internetul.');
});

test('a list is called free only once the server has told all of it', async () => {
  // The phone's list is empty in both halves of the test. What the server said of its completeness
  // is the only difference.
  subjects = [];
  const answerWith = (pull: object) =>
    agent.handleMobileAgentRelease1Wake.mockResolvedValue({ status: 'completed', details: { pull } } as never);
  answerWith({ status: 'error' });
  await showSignedIn(<TerenScreen />);
  await sees('Serverul nu a răspuns. Copia salvată pe telefon rămâne disponibilă.');
  expect(screen.queryByText('Lista ta este liberă')).toBeNull();

  answerWith({ status: 'ok', subjectSyncAvailable: true, subjectHasMore: false });
  await press('Încearcă din nou');
  await sees('Lista ta este liberă');
  expect(screen.queryByText(/^Serverul nu a răspuns/)).toBeNull();
});

const PARTIAL = 'Lista este parțială. Mai sunt date pe server; le poți încărca pe rând.';

test('no number is told of a list of which the phone has a part, with a network and without', async () => {
  const pull = { status: 'ok', subjectSyncAvailable: true, subjectHasMore: true };
  agent.handleMobileAgentRelease1Wake.mockResolvedValue({ status: 'completed', details: { pull } } as never);
  // The phone knows by itself that subjects are left on the server, so the warning is there
  // without a network too.
  agent.hasMobileAgentRelease1FieldSubjectsLeft.mockResolvedValue(true);
  phone.network.disconnect();
  await showSignedIn(<TerenScreen />);
  await sees(PARTIAL);
  await press('Echipamente');
  await sees('Nimic în această selecție');
  await press('De verificat');
  await sees('Zid');
  // The last open task is done, but the list is partial. The page says that it is not available
  // yet, and not that the worker is free.
  subjects = [['task', 'zid', { title: 'Zid', status: 'completed' }]];
  await commit();
  await sees('Lista nu este încă disponibilă');
  fireEvent.changeText(screen.getByPlaceholderText('Caută în lucrări și cereri'), 'macara');
  await sees('Nimic în această selecție');
  await press('Vezi toate activitățile');
  await sees('Zid');
  await press('Echipamente');
  act(phone.network.connect);
  // Being connected again is not enough for a number: there is still more on the server.
  expect(screen.queryByText(/^De verificat \(/)).toBeNull();

  // Now the phone has everything, and zero may be told as a number.
  agent.hasMobileAgentRelease1FieldSubjectsLeft.mockResolvedValue(false);
  await commit();
  await sees('Nimic în această selecție');
  await sees('De verificat (0)');
  expect(screen.queryByText(PARTIAL)).toBeNull();
});

test('whose session is over does not see the list either, though the phone still has his token', async () => {
  await showSignedIn(<TerenScreen />);
  await sees('Zid');
  // The token is left in the store. The flag alone has to be enough to hide the list.
  act(() => useAuthStore.setState({ needsReLogin: true }));
  screen.getAllByText('Sesiunea nu este disponibilă');
  expect(screen.queryByText('Zid')).toBeNull();
});

test('an unheard review is told as unconfirmed, and an accepted one leaves the list that cannot be read again', async () => {
  const row = { taskId: 't', title: 'Raportul lui Mihai', photoUrls: [] };
  const silent = networkLoss('silent', 'ETIMEDOUT');
  // The single answer is used for the first read, and each later read is silent. The accepted row
  // must therefore leave without a new list from the server.
  jest
    .spyOn(singleCalls, 'query')
    .mockRejectedValue(silent)
    .mockResolvedValueOnce({ rows: [row] });
  const decide = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null).mockRejectedValueOnce(silent);
  await showSignedIn(<VerificareScreen />);
  await press('Acceptă');
  await type('Notă la acceptare', 'Bun');
  await press('Acceptă lucrarea');
  await sees('Nu avem încă confirmarea. Încearcă din nou; nu se numără de două ori.');
  await sees(/^Lista nu se poate citi acum\./);
  await press('Acceptă lucrarea');
  await sees('Lucrarea e acceptată.');
  expect(screen.queryByText('Raportul lui Mihai')).toBeNull();
  const [first, second] = decide.mock.calls.map(([, args]) => args);
  // The repeated press sends the same arguments, so both calls are one decision.
  expect(second).toEqual(first);
});

test('the answer to one review leaves the next as he is writing it', async () => {
  // The server's queue, which becomes shorter as the decisions are answered.
  let rows = ['Zid', 'Tavan', 'Scară'].map((title) => ({ taskId: title, title, photoUrls: [] }));
  jest.spyOn(singleCalls, 'query').mockImplementation(async () => ({ rows }) as never);
  const answers: (() => void)[] = [];
  const decided: unknown[] = [];
  // Notes each decision when it is sent and holds its answer back, which leaves time to begin the
  // next one.
  jest.spyOn(singleCalls, 'mutation').mockImplementation((_, { taskId, decision, reviewNote }) => {
    decided.push([taskId, decision, reviewNote]);
    return new Promise((resolve) => {
      answers.push(() => {
        rows = rows.filter((row) => row.taskId !== taskId);
        resolve(undefined as never);
      });
    });
  });
  /** Does not wait for the answer. */
  const send = (name: string) => fireEvent.press(screen.getByRole('button', { name }));
  // Waits for exactly one open decision and takes it out of the queue, so the next call meets an
  // empty one.
  const isAnswered = async (told: string) => {
    await waitFor(() => expect(answers).toHaveLength(1));
    await act(async () => answers.pop()!());
    await sees(told);
  };
  await showSignedIn(<VerificareScreen />);
  await press('Acceptă');
  send('Acceptă lucrarea');
  // The first acceptance is still unanswered here. The form that is now opened and filled must
  // outlast the answer to it.
  fireEvent.press(screen.getAllByRole('button', { name: 'Cere refacere' })[0]!);
  await type('Ce trebuie refăcut?', 'Colțul');
  await isAnswered('Lucrarea e acceptată.');
  expect(screen.getByLabelText('Ce trebuie refăcut?')).toHaveProp('value', 'Colțul');
  send('Trimite înapoi');
  await press('Acceptă');
  await isAnswered('Lucrarea e trimisă înapoi, cu motivul tău.');
  send('Acceptă lucrarea');
  await isAnswered('Lucrarea e acceptată.');
  await sees('Nimic de verificat acum.');
  // The order is that of the presses, each with its own note. The two acceptances have the default
  // note, so 'Colțul' did not pass over to another task.
  expect(decided).toEqual([
    ['Scară', 'approved', 'Verificat pe șantier.'],
    ['Zid', 'rework_requested', 'Colțul'],
    ['Tavan', 'approved', 'Verificat pe șantier.'],
  ]);
});

test('a decision without a network was not sent, unless it was pressed before and nobody has answered', async () => {
  const row = { taskId: 'offline', title: 'Raportul lui Mihai', photoUrls: [] };
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ rows: [row] });
  const decide = jest.spyOn(singleCalls, 'mutation').mockRejectedValue(networkLoss('silent', 'ETIMEDOUT'));
  await showSignedIn(<VerificareScreen />);
  await press('Acceptă');
  await type('Notă la acceptare', 'Bun');
  // The same press meets three situations. Offline at first, nothing has gone out; online, the
  // call is silent; offline again, the earlier call may still have arrived, so it stays
  // unconfirmed.
  for (const [set, told] of [
    [phone.network.disconnect, /^Decizia nu s-a trimis. Ai nevoie de semnal/],
    [phone.network.connect, /^Nu avem încă confirmarea/],
    [phone.network.disconnect, /^Nu avem încă confirmarea/],
  ] as const) {
    act(set);
    await press('Acceptă lucrarea');
    await sees(told);
  }
  act(phone.network.connect);
  // Of three presses one reached the server: those without a network did not call it.
  expect(decide).toHaveBeenCalledTimes(1);
});

test('what has to be done again is there when the review is opened again, until he gives it up', async () => {
  const row = { taskId: 't', title: 'Raportul lui Mihai', photoUrls: [] };
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ rows: [row] });
  await showSignedIn(<VerificareScreen />);
  await press('Cere refacere');
  await type('Ce trebuie refăcut?', 'Colțul din nord');
  screen.unmount();
  await showSignedIn(<VerificareScreen />);
  await press('Cere refacere');
  await screen.findByDisplayValue('Colțul din nord', {}, PATIENCE);
  // Giving up empties the draft, while the unmount above left it in place.
  await press('Renunț');
  await press('Cere refacere');
  expect(screen.getByLabelText('Ce trebuie refăcut?')).toHaveProp('value', '');
});

test.each(['given to somebody else', 'cancelled'])(
  'what he wrote about a task that is %s can still go to the office',
  async (end) => {
    // The reason is part of the text, so what one case left behind cannot satisfy the other.
    const written = `Lipsește cimentul, ${end}`;
    const uri = `${files.cacheDirectory()}${end}.jpg`;
    await files.writeText(uri, 'photo');
    const photos = [{ uri, evidenceId: 'zid', state: 'ready' }];
    await enteredDrafts.save({ ...BOGDAN, form: 'photos', subject: 'zid' }, { value: photos });
    // Answers at once with a size, as there is no real picture to measure. Its width is expected
    // in the recorded photo.
    jest.spyOn(Image, 'getSize').mockImplementation((_, tell) => tell?.(640, 480));
    await showDetail('task', 'zid');
    await type('Observație sau blocaj', written);
    // A cancelled task is still on the phone with its status, while one given to somebody else is
    // no longer there at all.
    subjects = end === 'cancelled' ? [['task', 'zid', { status: 'cancelled' }]] : [];
    commit();
    await sees('Ce ai pregătit aici nu a ajuns la birou.');
    await sees(written);
    await press('Scrie-i biroului');
    await waitFor(() =>
      expect(router.push).toHaveBeenCalledWith({ pathname: '/conversatie', params: { view: 'office' } }),
    );
    const conversationKey = threadConversationKey(OFFICE_THREAD_ID);
    const { text } = await conversationDraftService.load({ ...BOGDAN, conversationKey });
    // The words must stand at the end of the draft to the office, so an introduction may come
    // before them.
    expect(text).toMatch(new RegExp(`${written}$`));
    const photographed = agent.recordMobileAgentRelease1WorkerConversationPhoto.mock.calls;
    expect(photographed).toMatchObject([[{ threadId: OFFICE_THREAD_ID, width: 640 }]]);
    // Once handed over, the words are gone from the task's page and cannot be sent from there
    // again.
    expect(screen.queryByText(written)).toBeNull();
  },
);

test('photos of a task that was taken from him outlast the end of his session, and each goes once, as taken then and told now', async () => {
  const add = (name: string) => `${files.documentsDirectory()}${CAPTURES}${name}.jpg`;
  const [wall, ceiling] = [add('wall'), add('ceiling')];
  await files.makeDirectory(files.documentsDirectory() + CAPTURES);
  for (const uri of [wall, ceiling]) await files.writeText(uri, 'photo');
  // The photos are taken at 5 and 6, two moments that can be recognised in the calls below.
  const photos = [wall, ceiling].map((uri, day) => ({
    uri,
    evidenceId: uri.slice(-9),
    state: 'ready',
    takenAt: 5 + day,
  }));
  await enteredDrafts.save({ ...BOGDAN, form: 'photos', subject: 'zid' }, { value: photos });
  jest.spyOn(Image, 'getSize').mockImplementation((_, tell) => tell?.(640, 480));
  const record = agent.recordMobileAgentRelease1WorkerConversationPhoto;
  // The first photo is recorded, and the session ends during the second. The work stops halfway,
  // with one photo sent and one not.
  record.mockResolvedValueOnce({ status: 'recorded', id: '1' }).mockImplementationOnce(async () => {
    act(() => useAuthStore.setState({ isAuthenticated: false, sessionToken: null, needsReLogin: true }));
    throw new Error('no_session');
  });
  subjects = [];
  await showDetail('task', 'zid');
  await press('Scrie-i biroului');
  await waitFor(() => expect(record).toHaveBeenCalledTimes(2));

  act(() => signInAs(BOGDAN));
  await press('Scrie-i biroului');
  await waitFor(() => expect(router.push).toHaveBeenCalledTimes(1), PATIENCE);
  // The first photo is sent once. The second appears twice, for the failed attempt and the
  // repeated one, each time with its own moment of capture and no time of telling.
  expect(record.mock.calls.map(([{ photoUri, capturedAt, occurredAt }]) => [photoUri, capturedAt, occurredAt])).toEqual(
    [
      [wall, 5, undefined],
      [ceiling, 6, undefined],
      [ceiling, 6, undefined],
    ],
  );
});

test('a photo of a task that was taken from him is told of when it is no longer on the phone, and his words wait', async () => {
  // No file is ever written under this address, so the photo has a draft but no picture.
  const photos = [{ uri: `${files.cacheDirectory()}gone.jpg`, evidenceId: 'gone', state: 'ready' }];
  await enteredDrafts.save({ ...BOGDAN, form: 'photos', subject: 'zid' }, { value: photos });
  subjects = [['task', 'zid', { status: 'cancelled' }]];
  await showDetail('task', 'zid');
  await press('Scrie-i biroului');
  await sees(PHOTO_GONE);
  // He stays on the page: moving on would suggest that everything had been handed over.
  expect(router.push).not.toHaveBeenCalled();
});

test.each<[string, string, unknown, string]>([
  ['begun to write', 'task_note', 'Lipsește cimentul', 'Lipsește cimentul'],
  [
    'typed the hours of',
    'task_hours',
    { text: '3,5', day: null },
    'Ce ai pregătit pentru o lucrare nu a ajuns la birou.',
  ],
  [
    'photographed',
    'photos',
    [{ uri: 'file:///zid.jpg', evidenceId: 'zid', state: 'ready' }],
    'Ce ai pregătit pentru o lucrare nu a ajuns la birou.',
  ],
])(
  'what he had %s before his task was given to another is told of in the list, to him alone',
  async (_, form, value, told) => {
    await enteredDrafts.save({ ...BOGDAN, form, subject: 'zid' }, { value });
    signInAs(BOGDAN);
    // Made after the sign-in, because snapshots() takes the owner from the store. Kept in a
    // constant, it stays his when a colleague signs in.
    const [task] = snapshots();
    // The task is told only to whoever asks for deleted ones, as a row with an empty payload. The
    // list therefore has no title for it.
    agent.listMobileAgentRelease1FieldSubjects.mockImplementation(async (asked) =>
      asked?.includeDeleted ? [{ ...task!, payload: {}, deletedAt: clock.now() }] : [],
    );
    await showSignedIn(<TerenScreen />);
    fireEvent.press(await sees(told));
    expect(router.push).toHaveBeenCalledWith('/teren-detaliu?subjectType=task&subjectId=zid');
    signInAnother();
    // Checked right after the change of worker, so the draft's words may not linger until the next
    // read.
    expect(screen.queryByText(told)).toBeNull();
  },
);

test.each(['he had not saved when the application ended', 'the server refused'])(
  'ticks that %s are there on the list that the office has changed, and go before his report',
  async (which) => {
    // The ids are positions in the list, so '2' is 'Trei' in the first version and 'Altul' in the
    // second. Ticks carried over by id alone would land on a step he never did.
    const list = (templateVersion: string, ...texts: string[]) => ({
      name: 'Pași',
      items: texts.map((text, at) => ({ id: `${at}`, text, checked: false, required: true })),
      binding: { version: 1, templateId: 't', templateVersion, taskRevision: '1', baseSubmissionId: null },
    });
    const keep = (taskSteps: object) => {
      subjects = [['task', 'zid', { title: 'Zid', status: 'in_progress', taskSteps }]];
    };
    // Read anew at each call, so the refused ticks appear once the test has assigned them.
    let action: FieldAction | null = null;
    agent.readMobileAgentTaskSteps.mockImplementation(async () => ({ snapshot: snapshots()[0]!, action }));
    jest.spyOn(singleCalls, 'query').mockRejectedValue(new Error('no_internet'));
    const box = (name: RegExp) => screen.findByRole('checkbox', { name }, PATIENCE);
    const first = list('1', 'Unu', 'Doi', 'Trei');
    keep(first);
    await showDetail('task', 'zid');
    if (which === 'the server refused') {
      // Everything but 'Doi' is ticked, the same state that the other case reaches by pressing two
      // boxes.
      const items = first.items.map((item) => ({ ...item, checked: item.text !== 'Doi' }));
      const refused = { state: 'dead_letter', serverReceiptStatus: 'rejected', operationId: 'op' };
      action = { ...refused, payload: { stepsSnapshot: { ...first, items } } } as unknown as FieldAction;
    } else for (const name of [/Unu/, /Trei/]) fireEvent.press(await box(name));
    // The asynchronous act lets work begun by the presses settle, so that the ticks can be found
    // when the page is opened again.
    await act(async () => screen.unmount());

    // The office has replaced the third step and raised the version from '1' to '2'.
    keep(list('2', 'Unu', 'Doi', 'Altul'));
    await showDetail('task', 'zid');
    await waitFor(async () => expect(await box(/Unu/)).toBeChecked(), PATIENCE);
    expect(await box(/Altul/)).not.toBeChecked();
    jest.spyOn(alertService, 'show').mockResolvedValueOnce(1);
    await press('Trimit spre verificare');
    await waitFor(() => expect(recorded()).toHaveLength(2), PATIENCE);
    // The ticks go first, bound to the new version, and hold '0' alone: 'Trei' no longer exists.
    // The report follows as the second entry.
    expect(recorded()).toMatchObject([
      { payload: { checkedItemIds: ['0'], binding: { templateVersion: '2' } } },
      { payload: { eventType: 'completion_submitted' } },
    ]);
  },
);

test('the back key waits until the problem is written, and a report that could not be cleared is recorded under one identity', async () => {
  await showSignedIn(<TerenProblemaScreen />);
  await sees('Textul netrimis se păstrează pe acest telefon.');
  // Kept before the spy takes its place, so that chosen writes can still reach the real storage.
  const setItem = keyValue.setItem.bind(keyValue);
  const write = jest.spyOn(keyValue, 'setItem').mockRejectedValue(new Error('full'));
  await type('Titlu scurt', 'Gol');
  await type('Ce s-a întâmplat?', 'Fără plasă');
  await sees('Reîncearcă salvarea ciornei');
  // The text is not stored yet, so leaving now would lose it. The page has to stay and offer to
  // save again.
  await act(async () => void (await phone.application.pressBack()));
  await sees('Reîncearcă salvarea ciornei');
  expect(router.back).not.toHaveBeenCalled();

  // Writes that hold the text succeed and others fail. The draft can be stored, but a write that
  // empties it cannot.
  write.mockImplementation((key, text) =>
    text.includes('Fără plasă') ? setItem(key, text) : Promise.reject(new Error('full')),
  );
  await act(async () => void (await phone.application.pressBack()));
  await waitFor(() => expect(router.back).toHaveBeenCalledTimes(1), PATIENCE);

  await press('Salvează problema');
  await sees(
    'Raportul este salvat pe telefon. Ciorna nu a putut fi curățată; reîncercarea păstrează aceeași raportare.',
  );
  write.mockRestore();
  await press('Salvează problema');
  await sees('Salvată pe telefon');
  // Says two things at once: there were exactly two calls, and the second had the same input as
  // the first. The repeat after the failed clearing is therefore no second problem.
  expect(recorded()).toEqual([recorded()[0], recorded()[0]]);
});
