/*
 * Runs the field documents screen against a scripted server whose lists, silence and signed pages
 * are set through shared variables. Those are reset before each test, and a test may change them
 * midway to act out a reload, a lost answer or a withdrawn document. Mutations get no answer
 * unless a test supplies one. Waiting is skipped by moving the simulated phone's clock, but only
 * once a request is known to be hanging.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { useLocalSearchParams } from 'expo-router';
import { press, showSignedIn } from '@/components/testing';
import { offerBackKey } from '@/platform/simulated/backKey';
import { singleCalls } from '@/services/foundation/callNow';
import { type BackendArguments, convex } from '@/services/foundation/convex';
import { retrySavedWorkerDocumentConfirmation } from '@/services/mobileAgent/bridge';
import * as cachedDocuments from '@/services/mobileAgent/documents/cachedDocuments';
import { notificationFeed } from '@/services/notifications/feed';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { DocumenteTerenScreen } from './DocumenteTerenScreen';

// The parameters are empty by default. They come from a mock function so that a test can ask for a
// certain document.
jest.mock('expo-router', () => ({ router: {}, useLocalSearchParams: jest.fn(() => ({})) }));

const NOT_LOADED = /^Documentele nu au putut fi încărcate/;
/**
 * A pending document that asks for no extra signers and lies so far from its expiry that the clock
 * moved by the tests cannot reach it.
 */
const FORM = {
  ...{ signIntentId: 'form', signatureId: 'signature', submissionId: 'submission', frozenContentHash: 'hash' },
  ...{ formNumber: 'DOC-1', templateName: 'Primire echipament', data: {}, status: 'pending' },
  expiresAt: Number.MAX_SAFE_INTEGER,
  preview: { version: 1, name: 'Primire', type: 'form', description: null, fields: [], requiresSignatures: [] },
};

let isSilent: boolean;
/**
 * Counts the requests that were left hanging, so that a test can tell when one is really under
 * way.
 */
let unanswered: number;
let hasSigned: boolean;
let pending: object[];

const signed = (...ids: string[]) => ids.map((signIntentId) => ({ signIntentId, signedAt: null }));

/**
 * The two signed pages overlap on purpose: the first holds a and b, the second b and c. A list
 * that joins them correctly has three documents, not four. The second page is given only for the
 * cursor that the first one handed out.
 */
function answer(name: string, args: BackendArguments = {}): unknown {
  if (name.endsWith('listWorkerSignIntentsForSession')) return pending;
  if (!hasSigned) return { page: [], isDone: true, continueCursor: '' };
  return (args.paginationOpts as { cursor: string | null }).cursor === 'after-b'
    ? { page: signed('b', 'c'), isDone: true, continueCursor: 'after-c' }
    : { page: signed('a', 'b'), isDone: false, continueCursor: 'after-b' };
}

/**
 * The promise never settles, so only the caller's own time limit can end the wait.
 */
function silence(): Promise<never> {
  unanswered += 1;
  return new Promise(() => undefined);
}

jest.spyOn(singleCalls, 'mutation').mockImplementation(silence);
// The switch is looked at on each call, so a test can silence the server after the first page and
// let it speak again later.
jest.spyOn(convex, 'query').mockImplementation((name, args) => {
  return isSilent ? silence() : Promise.resolve(answer(name, args) as never);
});

/** After `press` there would be nothing left to skip: it waits for the answer, in real time. */
async function outwaitTheServer(): Promise<void> {
  // The clock may move only after the request has started, otherwise the wait that should run out
  // would not have begun. The count goes back to zero so that the helper can be used again in the
  // same test.
  await waitFor(() => expect(unanswered).toBe(1));
  unanswered = 0;
  await act(() => phone.time.advance(30_000));
}

/**
 * Draws a short stroke from one point to another and ticks the checkbox, leaving only the confirm
 * button to be pressed.
 */
async function drawSignature(): Promise<void> {
  const pad = await screen.findByTestId('document-signature');
  fireEvent(pad, 'responderGrant', { nativeEvent: { locationX: 0, locationY: 0 } });
  fireEvent(pad, 'responderMove', { nativeEvent: { locationX: 1, locationY: 1 } });
  fireEvent(pad, 'responderRelease');
  fireEvent.press(screen.getByRole('checkbox'));
}

beforeEach(() => {
  // By default the server answers, two pages of signed documents exist and one document is
  // pending.
  [isSilent, unanswered, hasSigned, pending] = [false, 0, true, [FORM]];
});

test('the document that he reads stays in front of him when the list is read again, until it is listed no more', async () => {
  const sent = (name: string) => ({ ...FORM, signIntentId: name, formNumber: name, templateName: `Text ${name}` });
  await showSignedIn(<DocumenteTerenScreen />);
  await screen.findByText(FORM.templateName);
  // The open document is now the last of three, so a screen that simply took the first one would
  // jump to DOC-3.
  pending = [sent('DOC-3'), sent('DOC-2'), FORM];
  await press('Reîncarcă');
  await screen.findByRole('tab', { name: FORM.formNumber, selected: true });
  screen.getByText(FORM.templateName);

  // Once the open document is gone, the first of the list takes its place. The list is then turned
  // round, and DOC-3 must stay selected although it is now second.
  pending = [sent('DOC-3'), sent('DOC-2')];
  await press('Reîncarcă');
  await screen.findByText('Text DOC-3');
  pending = [sent('DOC-2'), sent('DOC-3')];
  await press('Reîncarcă');
  await screen.findByRole('tab', { name: 'DOC-3', selected: true });
});

test('more signed documents join the list once each, also after a page that got no answer', async () => {
  await showSignedIn(<DocumenteTerenScreen />);
  await screen.findByText(FORM.templateName);
  fireEvent.press(screen.getByRole('tab', { name: 'Semnate' }));
  await screen.findByText('Mai multe documente');

  // The first page is already shown. The second gets no answer, which must bring the error without
  // removing the two documents that were loaded.
  isSilent = true;
  fireEvent.press(screen.getByRole('button', { name: 'Mai multe documente' }));
  await outwaitTheServer();
  await screen.findByText(NOT_LOADED);
  expect(screen.getAllByText('Deschide copia')).toHaveLength(2);

  isSilent = false;
  await press('Încearcă din nou');
  // Pages a, b and b, c give three copies. The check after it waits until all three can be opened.
  await waitFor(() => expect(screen.getAllByText('Deschide copia').length).toBe(3));
  await waitFor(() =>
    expect(screen.getAllByRole('button', { name: /Deschide copia/, disabled: false })).toHaveLength(3),
  );
  // The second page was the last, so nothing more is offered.
  expect(screen.queryByText('Mai multe documente')).toBeNull();
});

// Both ways back must end at the signed list and not leave the screen.
test.each<[string, () => unknown]>([
  ['phone’s Back key leads', () => act(() => void offerBackKey())],
  ['page’s arrow leads', () => press('Înapoi')],
])('the %s from a signed document to the others', async (_, goBack) => {
  await showSignedIn(<DocumenteTerenScreen />);
  await screen.findByText(FORM.templateName);
  fireEvent.press(screen.getByRole('tab', { name: 'Semnate' }));
  fireEvent.press((await screen.findAllByRole('button', { name: /Deschide copia/ }))[0]!);
  await screen.findByText('Înapoi la documentele semnate');
  await goBack();
  await screen.findAllByRole('button', { name: /Deschide copia/ });
});

test('a document is no news any more once it stands in front of the worker', async () => {
  phone.application.setState('active');
  await showSignedIn(<DocumenteTerenScreen />);
  const news = { type: 'announcement', title: 'Document de confirmat', accent: 'amber' } as const;
  const about = (signIntentId: string) => ({ ...news, id: signIntentId, params: { documentId: '1', signIntentId } });
  // Both notices name the same document id and differ in the sign intent. Only the one whose
  // intent stands on the screen may become read.
  await notificationFeed.appendNotifications([about(FORM.signIntentId), about('another')]);
  await act(() => useNotificationStore.getState().refresh());
  const unread = () => useNotificationStore.getState().items.flatMap(({ id, read }) => (read ? [] : id));
  await waitFor(() => expect(unread()).toEqual(['another']));
});

test('whoever has signed nothing is told so, below what the list is about', async () => {
  // The server answers with an empty, finished page, which is an answer and not a failure.
  hasSigned = false;
  await showSignedIn(<DocumenteTerenScreen />);
  await screen.findByText(FORM.templateName);
  fireEvent.press(screen.getByRole('tab', { name: 'Semnate' }));
  await screen.findByText('Încă nu ai documente semnate');
  screen.getByText(/^Confirmările tale, păstrate pe server/);
});

test('without a network a document that the phone does not keep is not called withdrawn', async () => {
  // The phone keeps one document while the address asks for another. Offline, its absence from the
  // phone proves nothing about the server, so the screen may only say that it cannot check.
  jest.spyOn(cachedDocuments, 'getOfflineWorkerDocumentSignIntent').mockResolvedValue(FORM as never);
  jest.mocked(useLocalSearchParams).mockReturnValue({ signIntentId: 'another' });
  phone.network.disconnect();
  await showSignedIn(<DocumenteTerenScreen />);
  await screen.findByText(/^Fără internet nu putem verifica documentele de semnat/);
  expect(screen.queryByText(/nu mai este disponibil/)).toBeNull();
  // The network and the address are put back for the tests that follow.
  phone.network.connect();
  jest.mocked(useLocalSearchParams).mockReturnValue({});
});

test('a signature stays when the session is renewed before the tap or after it, and goes out under the new token', async () => {
  await showSignedIn(<DocumenteTerenScreen />);
  await drawSignature();
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  // The token changes once before this tap and once straight after it, with no waiting in between.
  // The request must carry the last token, so it has to be read when sending and not when tapping.
  fireEvent.press(screen.getByRole('button', { name: 'Confirmă documentul' }));
  act(() => useAuthStore.setState({ sessionToken: 'renewed again' }));
  await waitFor(() => expect(unanswered).toBe(1));
  const sent = { signIntentId: FORM.signIntentId, sessionToken: 'renewed again' };
  expect(singleCalls.mutation).toHaveBeenCalledWith(
    'forms:signWorkerDocumentForSession',
    expect.objectContaining(sent),
    expect.anything(),
  );
  // The confirmation got no answer and is still saved on the phone. A retry that the server
  // refuses for good settles it, so that the next test does not begin with it. The rejection is
  // expected and therefore swallowed.
  screen.unmount();
  const refusal = Object.assign(new Error('refused'), { data: { code: 'sign_intent_not_pending' } });
  jest.mocked(singleCalls.mutation).mockRejectedValueOnce(refusal);
  await retrySavedWorkerDocumentConfirmation().catch(() => undefined);
});

test('a silent server ends the wait for the list, and leaves a signature waiting on the phone', async () => {
  // The silence covers the list first. After the time limit the screen has to report that nothing
  // was loaded instead of waiting on.
  isSilent = true;
  await showSignedIn(<DocumenteTerenScreen />);
  await outwaitTheServer();
  await screen.findByText(NOT_LOADED);

  isSilent = false;
  await press('Încearcă din nou');
  await drawSignature();
  fireEvent.press(screen.getByRole('button', { name: 'Confirmă documentul' }));
  // This time the hanging request is the signature. When the wait ends the screen must claim
  // neither success nor failure, and must offer to send the saved confirmation again.
  await outwaitTheServer();
  await screen.findByText(/^Nu avem încă o confirmare de la server/);
  await screen.findByRole('button', { name: 'Verifică și retrimite confirmarea', disabled: false });

  // The office withdraws the document. The list was never read, so nothing may be said of it.
  screen.unmount();
  const refusal = Object.assign(new Error('refused'), { data: { code: 'sign_intent_not_pending' } });
  // Set before the screen is mounted again, so that the retry pressed below is the call that meets
  // the refusal.
  jest.mocked(singleCalls.mutation).mockRejectedValueOnce(refusal);
  await showSignedIn(<DocumenteTerenScreen />);
  await press('Verifică și retrimite confirmarea');
  await screen.findByText(/^Serverul a refuzat confirmarea/);
  expect(screen.queryByText('Nimic de semnat acum')).toBeNull();
  // Reading the list again brings the document back, since the scripted server still lists it as
  // pending.
  await press('Încearcă din nou');
  await screen.findByText(FORM.templateName);
});
