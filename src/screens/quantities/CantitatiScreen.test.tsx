/*
 * Drives the quantities screen through a chief's work: choosing site, article, day and photos,
 * saving on the phone, and correcting what the office refused. Calls to the server are stubbed,
 * while drafts and the queue keep what the tests store. Rendering an empty `View` and then the
 * screen again stands for a page that was left or an application that has ended. The gates are
 * shared by all tests and stay open once opened, so the test that needs them closed comes first.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { NavigationContext } from 'expo-router/react-navigation';
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { camera, type Photo } from '#platform/camera';
import { clock } from '#platform/clock';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { worksiteQuantitiesV1SqliteClient } from '@/database/worksiteQuantities/client';
import { singleCalls } from '@/services/foundation/callNow';
import { photosLeftFor, takingPhotoOf } from '@/services/foundation/captures';
import { convex } from '@/services/foundation/convex';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { emptyForm, quantityDrafts } from '@/services/worksiteQuantities/quantityDraft';
import { type DevizLine, dayWords, todayDayKey } from '@/services/worksiteQuantities/quantityRules';
import { saveQuantityOnPhone } from '@/services/worksiteQuantities/quantityRuntime';
import { pouredConcrete } from '@/services/worksiteQuantities/testing';
import { type QuantityInput, worksiteQuantitiesStore } from '@/services/worksiteQuantities/worksiteQuantitiesStore';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { addDaysToKey, getRomaniaDayStart } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { QuantitiesHomeDoor } from '../home/QuantitiesHomeDoor';
import { CantitatiScreen } from './CantitatiScreen';

jest.mock('expo-router', () => ({ router: { canGoBack: () => true, back: jest.fn() } }));

/**
 * Jest lifts `jest.mock` above the other code and lets its factory use this variable because the
 * name begins with `mock`. Tests change it to move the chief, and the screen reads it at its next
 * render.
 */
let mockWorksAt: string | null = null;
jest.mock('@/hooks/useCurrentShiftProjectId', () => ({ useCurrentShiftProjectId: () => mockWorksAt }));

/**
 * Id and name are the same, so one word serves as the site's id, its label and the key of its
 * gate.
 */
const SITES = ['Bloc', 'Școală'].map((name) => ({ _id: name, name, status: 'in_executie' }));
/**
 * 3000 thousandths are the 3 mc that the first test finds in `01 · 3 mc · 01.06 · Dan`.
 */
const RECORDED = { _id: '1', lineCode: '01', quantityDeltaMilli: 3000, dayKey: '2026-06-01', recordedByName: 'Dan' };
/** The questions for a site wait until the test lets them go. */
const gates = new Map(SITES.map(({ name }) => [name, gate()]));

/**
 * A promise runs its executor at once, so `open` is already the real resolver when the object is
 * built. Opening twice does no harm.
 */
function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { open, opened, isAsked: false };
}

/**
 * Any other query gets the page with the one recorded quantity. The lines carry their site in the
 * description, which is how the tests see whose answer is on the screen. `isAsked` is set before
 * the wait, so a test can tell that a question is pending.
 */
async function answer(name: string, site: string) {
  if (!name.endsWith('listFieldLinesForSession')) return { page: [RECORDED] };
  gates.get(site)!.isAsked = true;
  await gates.get(site)!.opened;
  const line = { lineCode: '01', description: `Zid la ${site}`, chapterName: '', unit: 'mc', unitMultiplier: 1 };
  return { kind: 'ready', versionLabel: site, lines: [line] };
}

/**
 * The role is laid over the user that the store holds after `signInAs`, so it has to come second.
 */
const become = (owner: typeof BOGDAN, role: string) =>
  act(async () => {
    signInAs(owner);
    useAuthStore.setState(({ user }) => ({ user: { ...user, role } as AuthState['user'] }));
  });

/** A screen that another one may cover. */
function navigation() {
  let isFocused = true;
  const addListener = jest.fn((_event, _listener: () => void) => jest.fn());
  const value = { isFocused: () => isFocused, addListener } as never;
  return {
    inNavigation: (screens: ReactNode) => (
      <NavigationContext.Provider value={value}>{screens}</NavigationContext.Provider>
    ),
    // The listeners are called whatever event they were registered for, so `isFocused` has to
    // change before them.
    focus: (isNow: boolean) =>
      act(async () => {
        isFocused = isNow;
        for (const [, listener] of addListener.mock.calls) listener();
      }),
  };
}

beforeEach(async () => {
  mockWorksAt = null;
  // The queue outlives a single test, and what it still held would appear as waiting in the next
  // one. Bogdan's draft is emptied below for the same reason.
  await (await worksiteQuantitiesV1SqliteClient.getDb()).exec('DELETE FROM quantity_outbox_v1');
  await quantityDrafts.save(BOGDAN, emptyForm());
  // A mutation that never settles leaves a saved quantity waiting, since nothing confirms or
  // refuses it.
  jest.spyOn(singleCalls, 'mutation').mockReturnValue(new Promise(() => undefined));
  jest.spyOn(singleCalls, 'query').mockImplementation((name, args) => answer(name, String(args?.projectId)) as never);
  const bootstrap = { status: 'ok', projects: { rows: SITES } };
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    onUpdate: () => () => undefined,
    localQueryResult: () => bootstrap as never,
  });
});

// Bloc is first in the list and is asked first, but Școală is answered before it. The late answer
// for Bloc must not replace the lines in view.
test('lines are those of the chosen site, whichever answer comes last, and of the chief who is signed in', async () => {
  await showSignedIn(<CantitatiScreen />);
  screen.getByText('Cantitățile din deviz le trece șeful de șantier.');
  await become(BOGDAN, 'sef_santier');
  // Without this wait the second site could be chosen before the first was asked, and there would
  // be no late answer to test.
  await waitFor(() => expect(gates.get('Bloc')!.isAsked).toBe(true));
  fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Școală' }));
  await act(async () => gates.get('Școală')!.open());
  await screen.findByRole('button', { name: '01 Zid la Școală' });
  await act(async () => gates.get('Bloc')!.open());
  await press('01 Zid la Școală');
  expect(screen.queryByText('Zid la Bloc')).toBeNull();

  // Carmen takes over while Bogdan has an article open, which must not pass on to her.
  await become(CARMEN, 'sef_santier');
  expect(screen.queryByText('Zid la Școală')).toBeNull();
  await screen.findByText('01 · 3 mc · 01.06 · Dan');
  act(() => useAuthStore.setState({ needsReLogin: true }));
  screen.getByText('Intră în cont pentru a trece cantități.');
});

test('it begins with the site where the chief is at work, until he chooses another one', async () => {
  mockWorksAt = 'Școală';
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  const siteOf = (name: string) => screen.findByRole('radio', { name: `Șantierul ${name}`, checked: true });
  await siteOf('Școală');
  // `mockWorksAt` still says Școală, so it is the tap that wins over the place of work.
  fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Bloc' }));
  await siteOf('Bloc');
});

// The amount that was begun holds the page at Bloc although the chief works at Școală by then.
// Saving lets go of it and the page follows him. After his own tap on Bloc, the same save leaves
// him there.
test('on a page that stays open the next one is of the site to which the chief has come since, and a begun one keeps its own', async () => {
  for (const { open } of gates.values()) open();
  const isAt = (name: string) => screen.findByRole('radio', { name: `Șantierul ${name}`, checked: true });
  // The mocked hook cannot announce a change, so a move needs a new render to be seen.
  const goTo = (site: string) => {
    mockWorksAt = site;
    screen.rerender(<CantitatiScreen />);
  };
  const type = (amount: string) => fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), amount);
  mockWorksAt = 'Bloc';
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await press('01 Zid la Bloc');
  type('2');
  goTo('Școală');
  await isAt('Bloc');
  await press('Salvează cantitatea');
  await isAt('Școală');
  // One that he taps himself outlives the application, which Android ends behind the camera.
  fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Bloc' }));
  await press('01 Zid la Bloc');
  type('3');
  // The page is taken down with 3 typed in, so the amount can come back only from the stored
  // draft.
  screen.rerender(<View />);
  screen.rerender(<CantitatiScreen />);
  await screen.findByDisplayValue('3');
  await press('Salvează cantitatea');
  // Bloc is checked on the old form too. Only once that form is gone does the next line say
  // something about the new one.
  await waitUntilGone(() => screen.queryAllByDisplayValue('3'));
  await isAt('Bloc');
});

/**
 * Sends the application to the background, moves the clock on and comes back. The clock then
 * stands still at the new time, so absences add up: 50 and then 70 minutes end 120 minutes after
 * the start. `reopen` can be a new render instead, for an application that has ended meanwhile.
 */
const leaveFor = (minutes: number, reopen = () => act(() => phone.application.setState('active'))) => {
  act(() => phone.application.setState('background'));
  const left = clock.now();
  jest.spyOn(clock, 'now').mockReturnValue(left + minutes * 60_000);
  reopen();
};

test('another article is chosen at the site of the one before, until the chief has been away for an hour', async () => {
  // Known, it would tell that the clock was only set.
  serverTimeOffsetService.reset();
  // From noon the two absences end at 14:00 of the same day, so only their length can make a
  // difference, not a new date.
  jest.spyOn(clock, 'now').mockReturnValue(getRomaniaDayStart(todayDayKey()) + 12 * 3_600_000);
  for (const { open } of gates.values()) open();
  mockWorksAt = 'Bloc';
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await press('01 Zid la Bloc');
  mockWorksAt = 'Școală';
  leaveFor(50);
  await press('Alege alt articol');
  await press('01 Zid la Bloc');
  // 50 minutes kept the site of the open article. 70 are more than an hour, so the page offers the
  // lines of Școală, where he works now.
  leaveFor(70);
  await press('01 Zid la Școală');
});

// The columns after the title are where he is when the page comes back, whether he has tapped Bloc
// himself, and whose article comes next. The form that is found again stays at Bloc in every row.
test.each([
  ['is at the second site by then', 'Școală', false, 'Școală'],
  ['comes to the second site afterwards', 'Bloc', false, 'Școală'],
  ['comes there afterwards, and has tapped the first one', 'Bloc', true, 'Bloc'],
])(
  'the quantity after one that was found again is of the right site when the chief %s',
  async (_, foundAt, taps, next) => {
    for (const { open } of gates.values()) open();
    const isAt = (name: string) => screen.findByRole('radio', { name: `Șantierul ${name}`, checked: true });
    mockWorksAt = 'Bloc';
    await showSignedIn(<CantitatiScreen />);
    await become(BOGDAN, 'sef_santier');
    // Bloc is checked already. The tap changes nothing in view, but it makes the site his own
    // choice, which then outlasts the save.
    if (taps) fireEvent.press(await screen.findByRole('radio', { name: 'Șantierul Bloc' }));
    await press('01 Zid la Bloc');
    fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2');
    screen.rerender(<View />);
    mockWorksAt = foundAt;
    screen.rerender(<CantitatiScreen />);
    await screen.findByDisplayValue('2');
    await isAt('Bloc');
    await press('Salvează cantitatea');
    await waitUntilGone(() => screen.queryAllByDisplayValue('2'));
    mockWorksAt = 'Școală';
    screen.rerender(<CantitatiScreen />);
    await press(`01 Zid la ${next}`);
  },
);

// He lets go while he still works at Bloc, so nothing ties the page to that site, and it follows
// him once he has moved.
test('whoever has let go of an article where he works finds those of the second site, once he has come there', async () => {
  for (const { open } of gates.values()) open();
  mockWorksAt = 'Bloc';
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await press('01 Zid la Bloc');
  await press('Alege alt articol');
  await screen.findByRole('button', { name: '01 Zid la Bloc' });
  mockWorksAt = 'Școală';
  screen.rerender(<CantitatiScreen />);
  await press('01 Zid la Școală');
});

// Here he has already moved when he lets go. Bloc is then kept for one more quantity, even across
// a page that was taken down, and only the save brings the page to Școală.
test('the site of an article that was let go of is that of one quantity more, also on a page that was left', async () => {
  for (const { open } of gates.values()) open();
  const isAt = (name: string) => screen.findByRole('radio', { name: `Șantierul ${name}`, checked: true });
  mockWorksAt = 'Bloc';
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await press('01 Zid la Bloc');
  fireEvent.press(screen.getByRole('radio', { name: 'Ziua ieri' }));
  mockWorksAt = 'Școală';
  screen.rerender(<CantitatiScreen />);
  await press('Alege alt articol');
  await isAt('Bloc');
  screen.rerender(<View />);
  screen.rerender(<CantitatiScreen />);
  await press('01 Zid la Bloc');
  fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2');
  await press('Salvează cantitatea');
  await isAt('Școală');
});

test('a form comes back with the picture that was taken behind a kill, and never after it was saved', async () => {
  for (const { open } of gates.values()) open();
  phone.permissions.set('camera', 'granted');
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Școală' }));
  await press('01 Zid la Școală');
  fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2,5');
  const behindCamera = jest.spyOn(camera, 'takePhoto').mockResolvedValue(null);
  // The first photo never settles, as when the process ends behind the camera. Any further call
  // would get null from the line above.
  behindCamera.mockReturnValueOnce(new Promise(() => undefined));
  for (const button of Array(2).fill(screen.getByRole('button', { name: 'Fă o poză' }))) fireEvent.press(button);
  await waitFor(() => expect(behindCamera).toHaveBeenCalled());
  screen.rerender(<View />);
  behindCamera.mockRestore();
  // The picture is left after the page has gone and the camera is restored, so it can reach the
  // form only when the page opens again.
  await phone.camera.leavePicture();

  screen.rerender(<CantitatiScreen />);
  await screen.findByText('Poze (1 din 5)');
  expect(screen.getByRole('radio', { name: 'Șantierul Școală' })).toBeChecked();
  expect(screen.getByLabelText('Cantitatea în mc')).toHaveProp('value', '2,5');

  // The process ends after the quantity was stored, and before its form was emptied.
  const emptying = jest.spyOn(quantityDrafts, 'save').mockResolvedValue();
  await press('Salvează cantitatea');
  await screen.findByText(/^Salvată pe telefon/);
  // With `save` stubbed, the filled form is still stored although its quantity is in the queue.
  // The next opening has to recognise that and show the list of articles, or the same work could
  // be saved twice.
  screen.rerender(<View />);
  emptying.mockRestore();
  screen.rerender(<CantitatiScreen />);
  await screen.findByRole('button', { name: '01 Zid la Bloc' });
  expect(screen.queryByLabelText('Cantitatea în mc')).toBeNull();
});

test('no quantity is saved while its photo is on its way, also of another article, and at once when there is none', async () => {
  for (const { open } of gates.values()) open();
  phone.permissions.set('camera', 'granted');
  const taken = await camera.takePhoto({ quality: 0.6 });
  // Holds the resolver of a camera that is open. `openCamera` takes it out again, so the list has
  // one entry at most, and the test closes the camera by calling it with a photo or null.
  const opened: ((photo: Photo | null) => void)[] = [];
  jest.spyOn(camera, 'takePhoto').mockImplementation(() => new Promise((close) => opened.push(close)));
  const openArticle = async () => {
    await press('01 Zid la Bloc');
    fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2');
  };
  const openCamera = async () => {
    fireEvent.press(screen.getByRole('button', { name: 'Fă o poză' }));
    await waitFor(() => expect(opened.length).toBe(1));
    return opened.pop()!;
  };
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await openArticle();
  const closeCamera = await openCamera();
  expect(screen.getByRole('button', { name: 'Salvează cantitatea' })).toBeDisabled();
  // Null means that the camera was closed without a photo, and the form can be saved again at
  // once.
  closeCamera(null);
  await screen.findByRole('button', { name: 'Salvează cantitatea', disabled: false });

  const usePhoto = await openCamera();
  // The article changes while the photo is still on its way. Saving stays blocked for the new one
  // as well, and the photo that arrives is stored with it, as `1 poză` shows.
  await press('Alege alt articol');
  await openArticle();
  expect(screen.getByRole('button', { name: 'Salvează cantitatea' })).toBeDisabled();
  usePhoto(taken);
  await press('Salvează cantitatea');
  await screen.findByText(/ · 1 poză$/);
});

test.each([
  ['of a delivery note stays that of the delivery', { chosenSiteId: '' }, 'a delivery', 0],
  ['that an earlier version took for a quantity is there after the update', {}, null, 1],
])('a photo %s', async (_, byVersion, subject, count) => {
  for (const { open } of gates.values()) open();
  const line = { lineCode: '01', description: 'Zid', chapterName: '', unit: 'mc', unitMultiplier: 1 } as DevizLine;
  const form = { ...emptyForm(), siteId: 'Bloc', line, text: '2', isPicking: true, ...byVersion };
  await quantityDrafts.save(BOGDAN, form);
  // A take that never settles marks the picture as one for the delivery. The form has `isPicking`
  // set in both rows, yet here it must show 0 photos, while `photosLeftFor` still finds the one.
  if (subject) void takingPhotoOf(subject, () => new Promise(() => undefined));
  await phone.camera.leavePicture();
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await screen.findByText(`Poze (${count} din 5)`);
  if (subject) expect((await photosLeftFor(subject)).uris).toHaveLength(1);
});

test('a photo that has vanished from the phone keeps its place, and no quantity is saved before he knows', async () => {
  for (const { open } of gates.values()) open();
  const line = { lineCode: '01', description: 'Zid', chapterName: '', unit: 'mc', unitMultiplier: 1 } as DevizLine;
  const form = { ...emptyForm(), siteId: 'Bloc', line, text: '2', photoUris: ['file:///vanished.jpg'] };
  await quantityDrafts.save(BOGDAN, form);
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await screen.findByText('Poze (1 din 5)');
  // The first attempt stores nothing and only tells him. The photo keeps counting until he removes
  // it himself, and then the same button saves.
  await press('Salvează cantitatea');
  await screen.findByText(/^O poză nu mai e pe telefon/);
  await press('Scoate poza 1');
  await press('Salvează cantitatea');
  await screen.findByText(/^Salvată pe telefon/);
});

test('what is typed, and what home tells of waiting quantities, follow the chief when his token is renewed', async () => {
  for (const { open } of gates.values()) open();
  const { inNavigation, focus } = navigation();
  await showSignedIn(
    inNavigation(
      <>
        <QuantitiesHomeDoor />
        <CantitatiScreen />
      </>,
    ),
  );
  await become(BOGDAN, 'sef_santier');
  fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Școală' }));
  await press('01 Zid la Școală');
  fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2,5');
  const silent = { onUpdate: () => () => undefined, localQueryResult: () => undefined };
  // From here the server gives no answer, so after the renewal the site and the text have to come
  // from what the page already holds.
  jest.spyOn(convex, 'watchQuery').mockReturnValue(silent);
  await focus(false);
  await act(async () => useAuthStore.setState({ sessionToken: 'renewed' }));
  expect(screen.getByRole('radio', { name: 'Șantierul Școală' })).toBeChecked();
  expect(screen.getByLabelText('Cantitatea în mc')).toHaveProp('value', '2,5');

  // Stored while the screen is covered. The count on the home door is expected once the focus has
  // come back.
  await saveQuantityOnPhone(pouredConcrete({ projectId: 'Bloc' }));
  await focus(true);
  await screen.findByText('1 cantitate așteaptă să plece');
});

describe('a form that was begun', () => {
  const line = { lineCode: '01', description: 'Zid la Pod', chapterName: '', unit: 'mc', unitMultiplier: 1 };
  // A form with site, line, amount and note filled in. The tests store it before the screen opens
  // and change only what they are about.
  const begun = { ...emptyForm(), siteId: 'Bloc', line: line as DevizLine, text: '2,5', note: 'Axa B' };
  beforeEach(() => {
    for (const { open } of gates.values()) open();
  });
  afterEach(async () => {
    await (await worksiteQuantitiesV1SqliteClient.getDb()).exec('DELETE FROM quantity_outbox_v1');
  });

  test('on a site that the chief has left since is not taken for one of another site', async () => {
    await quantityDrafts.save(BOGDAN, { ...begun, siteId: 'Pod' });
    await showSignedIn(<CantitatiScreen />);
    await become(BOGDAN, 'sef_santier');
    // Pod is not among the sites of the chief. The stored draft has to be emptied too, not only
    // the view, or the next opening would find it again.
    await waitFor(async () => expect(await quantityDrafts.load(BOGDAN)).toMatchObject({ siteId: null, line: null }));
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
  });

  test('before a leave is there after it, with its own day, and other work in its place is today’s', async () => {
    const dayKey = addDaysToKey(todayDayKey(), -9);
    await quantityDrafts.save(BOGDAN, { ...begun, dayKey });
    await showSignedIn(<CantitatiScreen />);
    await become(BOGDAN, 'sef_santier');
    await screen.findByDisplayValue('2,5');
    // The day nine days back is still offered and chosen, because it belongs to the form. Letting
    // go of the article ends that, and the next one is dated today.
    expect(screen.getByRole('radio', { name: `Ziua ${dayWords(dayKey)}` })).toBeChecked();
    await press('Alege alt articol');
    await press('01 Zid la Bloc');
    expect(screen.getByRole('radio', { name: 'Ziua azi' })).toBeChecked();
  });

  test('is empty when the chief comes back to it after he has saved it on a second screen', async () => {
    await quantityDrafts.save(BOGDAN, begun);
    const { inNavigation, focus } = navigation();
    await showSignedIn(inNavigation(<CantitatiScreen />));
    await become(BOGDAN, 'sef_santier');
    await screen.findByDisplayValue('2,5');
    await focus(false);
    // It is saved under the operation key of the open form, which ties the stored quantity to that
    // form when the focus returns.
    await saveQuantityOnPhone(pouredConcrete({ projectId: 'Bloc', lineCode: '01' }), begun.operationKey);
    await focus(true);
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
  });
});

test('on a screen that stays open over midnight the new day is chosen, and what was begun keeps its own', async () => {
  for (const { open } of gates.values()) open();
  const start = clock.now();
  // The clock stands still at whole days of 24 hours after the start, and a test moves it on by
  // hand.
  const passDay = (count: number) => jest.spyOn(clock, 'now').mockReturnValue(start + count * 86_400_000);
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await screen.findByRole('button', { name: '01 Zid la Bloc' });
  passDay(1);
  // The clock announces nothing. Typing in the search brings the render in which the page can
  // notice the new day.
  fireEvent.changeText(screen.getByLabelText('Caută articolul'), 'zid');
  await press('01 Zid la Bloc');
  expect(screen.getByRole('radio', { name: 'Ziua azi' })).toBeChecked();
  fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2');
  // The amount was typed on the day before, so its day now reads `ieri`, while `azi` is offered
  // beside it.
  passDay(2);
  fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '2,5');
  expect(screen.getByRole('radio', { name: 'Ziua ieri' })).toBeChecked();
  screen.getByRole('radio', { name: 'Ziua azi' });
  await press('Salvează cantitatea');
  await press('01 Zid la Bloc');
  expect(screen.getByRole('radio', { name: 'Ziua azi' })).toBeChecked();
  // After the last save the day went back to today by itself. This time he taps yesterday, and a
  // day of his own choosing is kept for the next article.
  fireEvent.press(screen.getByRole('radio', { name: 'Ziua ieri' }));
  fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), '1');
  await press('Salvează cantitatea');
  await press('01 Zid la Bloc');
  expect(screen.getByRole('radio', { name: 'Ziua ieri' })).toBeChecked();
});

describe('the day of a quantity', () => {
  // Noon leaves room for the longest test: its absences of 50, 50, 70 and 70 minutes add up to 240
  // and end at 16:00, still on the same day.
  const start = getRomaniaDayStart(todayDayKey()) + 12 * 3_600_000;
  const passDays = (count: number) => jest.spyOn(clock, 'now').mockReturnValue(start + count * 86_400_000);
  const chosenDay = () => screen.getByRole('radio', { name: /^Ziua/, checked: true }).props.accessibilityLabel;
  const chooseDay = (words: string) => fireEvent.press(screen.getByRole('radio', { name: `Ziua ${words}` }));
  const type = (text: string) => fireEvent.changeText(screen.getByLabelText('Cantitatea în mc'), text);
  // A short trip to the background without any time passing, after which an open page has to look
  // at the clock again.
  const leaveApplication = () => {
    for (const state of ['background', 'active'] as const) act(() => phone.application.setState(state));
  };
  beforeEach(async () => {
    // Known, it would tell that the clock was only set.
    serverTimeOffsetService.reset();
    passDays(0);
    for (const { open } of gates.values()) open();
    await showSignedIn(<CantitatiScreen />);
    await become(BOGDAN, 'sef_santier');
    // Each test here starts with an open article at Bloc and no amount typed, dated today.
    await press('01 Zid la Bloc');
  });

  test('is fixed by nothing that he has only looked at, on a page that he left or left open', async () => {
    // Nothing is typed after this choice, so it must not last. That is checked twice: for a page
    // that was taken down and, a day later, for one that stayed open.
    chooseDay('ieri');
    screen.rerender(<View />);
    passDays(20);
    screen.rerender(<CantitatiScreen />);
    await press('01 Zid la Bloc');
    expect(chosenDay()).toBe('Ziua azi');
    passDays(21);
    leaveApplication();
    await press('01 Zid la Bloc');
    expect(chosenDay()).toBe('Ziua azi');
  });

  test('that he has chosen is that of his next item, until he has been away for an hour', async () => {
    chooseDay('ieri');
    leaveFor(50);
    expect(chosenDay()).toBe('Ziua ieri');
    await press('Alege alt articol');
    await press('01 Zid la Bloc');
    expect(chosenDay()).toBe('Ziua ieri');
    type('2');
    // The choice is 100 minutes old by now and still holds: what counts is the length of one
    // absence, not the time since the tap.
    leaveFor(50);
    await press('Salvează cantitatea');
    await press('01 Zid la Bloc');
    expect(chosenDay()).toBe('Ziua ieri');
    leaveFor(70);
    await press('01 Zid la Bloc');
    expect(chosenDay()).toBe('Ziua azi');

    // With an amount typed, the day belongs to the form and outlasts 70 minutes. After the save
    // the long absence counts again, and the next article is dated today.
    chooseDay('ieri');
    type('4');
    leaveFor(70);
    expect(chosenDay()).toBe('Ziua ieri');
    await press('Salvează cantitatea');
    await press('01 Zid la Bloc');
    expect(chosenDay()).toBe('Ziua azi');
  });

  test.each([
    [50, 'ieri'],
    [70, 'azi'],
  ])('that he has chosen is, when the application has ended behind him for %d minutes, %s', async (minutes, day) => {
    chooseDay('ieri');
    screen.rerender(<View />);
    leaveFor(minutes, () => screen.rerender(<CantitatiScreen />));
    // After 70 minutes the article was let go of and has to be chosen again. After 50 the form
    // comes back by itself with its day.
    if (day === 'azi') await press('01 Zid la Bloc');
    await screen.findByRole('radio', { name: `Ziua ${day}`, checked: true });
  });

  test('goes with what was typed for a site that he has turned from', async () => {
    type('2');
    // The 2 was typed for Bloc three days earlier. Turning to Școală leaves the amount's day
    // behind together with its site.
    passDays(3);
    fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Școală' }));
    await press('01 Zid la Școală');
    expect(chosenDay()).toBe('Ziua azi');
  });
});

test('a chosen line keeps its site when the list of sites comes anew in another order', async () => {
  for (const { open } of gates.values()) open();
  let rows = SITES;
  // This stub keeps its listeners, unlike the one in `beforeEach`, so that the test can announce a
  // changed list later.
  const updates = new Set<() => void>();
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    onUpdate(update) {
      updates.add(update);
      return () => updates.delete(update);
    },
    localQueryResult: () => ({ status: 'ok', projects: { rows } }) as never,
  });
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await press('01 Zid la Bloc');
  // The reversed list puts Școală first. A choice kept by position would now point to it, so Bloc
  // must be held by its id.
  rows = SITES.toReversed();
  await act(async () => updates.forEach((update) => void update()));
  expect(screen.getAllByRole('radio', { name: /^Șantierul/ })[0]).toHaveProp('accessibilityLabel', 'Șantierul Școală');
  expect(screen.getByRole('radio', { name: 'Șantierul Bloc' })).toBeChecked();
  screen.getByLabelText('Cantitatea în mc');
});

test('a waiting quantity is seen after a restart without a network, when nobody tells the sites', async () => {
  const owner = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId };
  const input = pouredConcrete({ projectId: 'Hală', projectName: 'Hală', lineLabel: '07 · Șapă' });
  // Stored before anybody signs in. With no list of sites and no network, the radio for Hală can
  // only come from the project name kept with the quantity.
  await worksiteQuantitiesStore.enqueue(owner, 'quantity-waiting', input);
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    onUpdate: () => () => undefined,
    localQueryResult: () => undefined,
  });
  phone.network.disconnect();
  await showSignedIn(<CantitatiScreen />);
  await become(BOGDAN, 'sef_santier');
  await screen.findByRole('radio', { name: 'Șantierul Hală' });
  await screen.findByText(/Șapă/);
  act(() => phone.network.connect());
});

describe('a refused quantity', () => {
  const DAY = '2026-06-01';
  async function refuse(projectId: string, changes: Partial<QuantityInput> = {}) {
    // Without a line code in `changes` the key ends in a dash, as in `quantity-Bloc-`, although
    // the stored line is 01. A second refusal on the same site needs its own code, or both would
    // have the same key.
    const key = `quantity-${projectId}-${changes.lineCode ?? ''}`;
    await worksiteQuantitiesStore.enqueue(
      { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId },
      key,
      pouredConcrete({
        projectId,
        projectName: projectId,
        lineCode: '01',
        dayKey: DAY,
        photoUris: ['file:///one.jpg'],
        ...changes,
      }),
    );
    await worksiteQuantitiesStore.markRejected(key, 'code', 'Nu mai ești trecut pe acest șantier.');
  }
  // Goes through the question twice: the first round keeps the quantity, and only the second
  // deletes it. This also shows that keeping leaves the button in place.
  async function removeRefused(): Promise<void> {
    await press(/^Scoate de pe telefon/);
    await press('Păstrează');
    await press(/^Scoate de pe telefon/);
    await press('Da, șterge');
  }
  // The screen is open before anyone has signed in. Tests store their refusals first and then call
  // `become`, so the chief's first list already contains them.
  beforeEach(async () => {
    for (const { open } of gates.values()) open();
    await showSignedIn(<CantitatiScreen />);
  });

  test('leaves its day behind with its site, and takes its photos with it', async () => {
    await refuse('Bloc');
    await become(BOGDAN, 'sef_santier');
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
    // The first match in order must be the reason for the refusal, which puts it above the lines
    // of the estimate.
    expect(screen.getAllByText(/^(Nu mai ești trecut|Zid la)/)[0]).toHaveTextContent(/^Nu mai/);
    await press('Corectează și trimite din nou');
    expect(screen.getByRole('radio', { name: 'Ziua 01.06' })).toBeChecked();
    fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Școală' }));
    fireEvent.press(await screen.findByRole('button', { name: '01 Zid la Școală' }));
    expect(screen.getByRole('radio', { name: 'Ziua azi' })).toBeChecked();

    screen.getByText('Poze (1 din 5)');
    // Turning to the other site reset the day but left the photo in the form. Once the refused
    // quantity is deleted, the photo has to go with it, and the next form counts 0.
    fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Bloc' }));
    await removeRefused();
    await press('01 Zid la Bloc');
    await screen.findByText('Poze (0 din 5)');
  });

  test('is told on the home screen, and seen first, also when its chief has left the site', async () => {
    await refuse('Hală');
    screen.rerender(<QuantitiesHomeDoor />);
    await become(BOGDAN, 'sef_santier');
    await screen.findByText('Ai cantități refuzate de birou');
    screen.rerender(<CantitatiScreen />);
    await screen.findByText('Nu mai ești trecut pe acest șantier.');
    await removeRefused();
    // Two radios are the two sites of the chief: Hală was listed only for its refused quantity,
    // and no article is open that would add the days.
    await waitFor(() => expect(screen.queryAllByRole('radio').length).toBe(2));
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
  });

  // The sign travels in the switch, not in the field: -5000 thousandths show as `Corecție` turned
  // on and an amount of 5.
  const CORRECTION = { quantityDeltaMilli: -5000, note: 'Am măsurat din nou' };
  const seesCorrection = () => {
    expect(screen.getByRole('switch', { name: /^Corecție/ })).toBeChecked();
    expect(screen.getByLabelText('Cantitatea în mc')).toHaveProp('value', '5');
    expect(screen.getByLabelText('De ce corectezi?')).toHaveProp('value', 'Am măsurat din nou');
  };

  test('that took something back still does when its line is gone, and another takes its place', async () => {
    await refuse('Bloc', { ...CORRECTION, lineCode: '99' });
    await become(BOGDAN, 'sef_santier');
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
    await press('Corectează și trimite din nou');
    await screen.findByText(/^Articolul nu mai e în deviz/);
    await press('01 Zid la Bloc');
    seesCorrection();
    await press('Alege alt articol');
    await press('01 Zid la Bloc');
    seesCorrection();
  });

  test('does not take the place of photos that were made before their line was chosen', async () => {
    const photoUris = ['file:///new.jpg'];
    await quantityDrafts.save(BOGDAN, { ...emptyForm(), photoUris });
    await refuse('Bloc');
    const keep = jest.spyOn(quantityDrafts, 'save');
    await become(BOGDAN, 'sef_santier');
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
    // It keeps the form only once it has read what was begun.
    await waitFor(() => expect(keep).toHaveBeenCalledWith(expect.anything(), expect.objectContaining({ photoUris })));
    // The form already holds a photo of other work, so the correction is held back with a message.
    // Once that photo is removed, the same button opens it.
    await press('Corectează și trimite din nou');
    await screen.findByText(/^Ai poze de la altă cantitate/);
    await press('01 Zid la Bloc');
    await press('Scoate poza 1');
    await press('Alege alt articol');
    await press('Corectează și trimite din nou');
    await screen.findByText(/^Corectează ce trebuie/);
  });

  test('can be corrected after another one was opened on another site, and left', async () => {
    await refuse('Bloc');
    await refuse('Școală', { photoUris: ['file:///two.jpg'] });
    await become(BOGDAN, 'sef_santier');
    // The second round starts with the first correction still open, photo included. That photo
    // belongs to the quantity refused at Bloc, so it must not hold back the one at Școală.
    for (const name of ['Bloc', 'Școală']) {
      fireEvent.press(await screen.findByRole('radio', { name: `Șantierul ${name}` }));
      await screen.findByRole('button', { name: `01 Zid la ${name}` });
      await press('Corectează și trimite din nou');
      await screen.findByText(/^Corectează ce trebuie/);
      await screen.findByLabelText('Cantitatea în mc');
    }
  });

  test('at a site where its chief does not work leaves him there for the next one, also after an interruption', async () => {
    mockWorksAt = 'Bloc';
    await refuse('Școală', { photoUris: [] });
    await become(BOGDAN, 'sef_santier');
    await screen.findByRole('button', { name: '01 Zid la Școală' });
    await press('Corectează și trimite din nou');
    // A second refusal keeps something to correct at Școală after the first is saved. The page
    // then has to stay there, although he works at Bloc.
    await refuse('Școală', { lineCode: '02', lineLabel: '02 · Tencuială' });
    screen.rerender(<View />);
    screen.rerender(<CantitatiScreen />);
    await press('Salvează cantitatea');
    await screen.findByText(/^Salvată pe telefon/);
    await screen.findByText('02 · Tencuială');
    await screen.findByRole('button', { name: '01 Zid la Școală' });
  });

  test('cannot be corrected before the estimate is there: its line is not gone', async () => {
    const lines = gate();
    // `beforeEach` has opened the shared gate, so a new one that is closed takes its place. Nobody
    // was signed in until now, so the lines are first asked for through this one.
    gates.set('Bloc', lines);
    await refuse('Bloc', CORRECTION);
    await become(BOGDAN, 'sef_santier');
    await press('Corectează și trimite din nou');
    await screen.findByText(/^O poți corecta după ce apar articolele/);
    await act(async () => lines.open());
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
    await press('Corectează și trimite din nou');
    seesCorrection();
  });

  test('that was corrected on a second screen, which took its photo, is told as such, and the form can still be saved', async () => {
    await refuse('Bloc');
    await become(BOGDAN, 'sef_santier');
    await screen.findByRole('button', { name: '01 Zid la Bloc' });
    await press('Corectează și trimite din nou');
    // Removed behind the open form, as a second screen would do it. The first save only tells him
    // so; the second stores the form although the refused quantity is gone.
    await worksiteQuantitiesStore.removeRejected(BOGDAN, 'quantity-Bloc-');
    await press('Salvează cantitatea');
    await screen.findByText(/^Cea refuzată nu mai e pe telefon/);
    await press('Salvează cantitatea');
    await screen.findByText(/^Salvată pe telefon/);
  });

  test('stays in view when the phone cannot read its list again, and the chief is told', async () => {
    await refuse('Bloc');
    await refuse('Bloc', { lineCode: '02', lineLabel: '02 · Tencuială' });
    await become(BOGDAN, 'sef_santier');
    await screen.findByText('02 · Tencuială');
    // The list fails only from here on, so the deletion works but the reading after it does not.
    // What was read before has to stay in view beside the message.
    const reading = jest.spyOn(worksiteQuantitiesStore, 'listForProject').mockRejectedValue(new Error('SQLITE_IOERR'));
    await removeRefused();
    await screen.findByText(/^Cantitățile de pe telefon nu pot fi citite/);
    screen.getByText('02 · Tencuială');
    reading.mockRestore();
    await press('Încearcă din nou');
    await waitUntilGone(() => screen.queryAllByText(/^Cantitățile de pe telefon nu pot/));
    // Two were refused and one was deleted, so a successful reading leaves exactly one.
    await waitFor(() => expect(screen.getAllByText('Refuzată').length).toBe(1));
  });
});
