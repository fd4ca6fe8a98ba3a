/*
 * Runs one set of tests over seven forms to pin down what a form holds when a worker comes back to
 * it: what he tapped, what he wrote, the site and task it is about, and the refused entry it
 * corrects. An adapter brings each form to the same small shape, so the tests need no field names.
 * They open a form, act on it, unmount it, move a mocked clock and open it again, perhaps at
 * another site or from another page. Before each test the clock goes back to Monday and the draft
 * of a plain opening is emptied.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { useJournalForm } from '@/screens/dailyLog/useJournalForm';
import { useEquipmentActions } from '@/screens/fieldWork/detail/useEquipmentActions';
import { useProblemForm } from '@/screens/fieldWork/problem/useProblemForm';
import { useMachinePanel } from '@/screens/machines/machine/useMachinePanel';
import { useRequestForm } from '@/screens/materials/forms/useRequestForm';
import { useUsageForm } from '@/screens/materials/forms/useUsageForm';
import { fieldIssueDraftService } from '@/services/fieldWork/issues/fieldIssueDraftService';
import { journalDraftService } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { singleCalls } from '@/services/foundation/callNow';
import { enteredDrafts, enterUnlessBegun } from '@/services/foundation/drafts/enteredDraft';
import type { Meant, Place } from '@/services/foundation/drafts/meant';
import { materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import * as agent from '@/services/mobileAgent/bridge';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { leaveDraftService } from '@/services/submissions/leaveDraftService';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { useLeaveDraft } from './leave/useLeaveDraft';

// No route exists in these tests, so the parameters are empty and setting them does nothing.
jest.mock('expo-router', () => ({ router: { setParams: jest.fn() }, useLocalSearchParams: () => ({}) }));
jest.mock('@/screens/fieldWork/problem/useLeaveGuard', () => ({ useLeaveGuard: () => () => undefined }));
/**
 * Jest lifts the mocks above the imports and lets a factory refer to an outer variable if its name
 * begins with "mock". It is read when the hook is called, so a render can set it just before.
 */
let mockSites: unknown;
jest.mock('@/hooks/sites/useAssignedProjects', () => ({ useAssignedProjects: () => mockSites }));
// Only the listing of tasks is replaced; the rest of the bridge stays as it is.
jest.mock('@/services/mobileAgent/bridge', () => ({
  ...jest.requireActual('@/services/mobileAgent/bridge'),
  listMobileAgentRelease1FieldSubjects: jest.fn(),
}));

const HOUR = 3_600_000;
/**
 * Months count from 0, so 5 is June. Six in the morning UTC leaves room for an hour's wait within
 * the same day, while 24 hours reach Tuesday.
 */
const MONDAY = Date.UTC(2026, 5, 15, 6);
const now = jest.spyOn(officeTime, 'now');
/**
 * Waits add up, because the mocked time is itself read for the next one: 24 and then 1 give 25
 * hours after Monday's start. A time must have been set before the first wait.
 */
const wait = (hours: number) => now.mockReturnValue(officeTime.told(officeTime.now() + hours * HOUR));

interface Opening {
  /** His site, or that of the machine. */
  where: string;
  /** The site or task from whose page he comes. */
  from?: Place;
}

/**
 * What the tests see of a form. The optional members are missing where a form has no such thing,
 * and the tests that need them are not registered for it.
 */
interface Shown {
  /**
   * Whether one fixed choice is set, such as the urgency "critical", which an emptied form does
   * not have.
   */
  isTapped: boolean;
  /**
   * Undefined until the draft is there, which is what `open` waits for.
   */
  words: string | undefined;
  place?: Place;
  corrects?: string;
  tap(): void;
  write(words: string): void;
  chooseSite?(id: string): void;
  chooseTask?(id: string): void;
  makeTodays?(): void;
}

/**
 * How the tests drive one form. `useForm` is rendered as a hook, while `empty` and `refuse` work
 * on the stored draft and need no form on the screen.
 */
interface Form {
  useForm(opening: Opening): Shown;
  empty(): Promise<unknown>;
  /**
   * Puts a refused entry into the draft, with the time, place and correction it is about.
   */
  refuse(about: Meant): Promise<unknown>;
  /** He can choose its site. */
  chooses?: true;
  /** Of the page that opens it for its own site or task. */
  from?: Place;
  /** It is of a day alone. */
  isOfNoSite?: true;
}

/**
 * Puts the given site first and the others after it without repeating it: "casa" gives casa, bloc,
 * hala. The tests expect a plain opening to start on the first one, and "hala" is always there to
 * be chosen.
 */
const placesOf = (where: string) => ({
  kind: 'ready' as const,
  projects: [where, ...['bloc', 'casa', 'hala'].filter((id) => id !== where)].map((id) => ({ id, name: id })),
  ...{ partial: false, offline: false, isConclusive: true },
});
const owner = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId };
const GENERAL = { ...owner, entryProjectId: null, entryCategory: 'other' } as const;
/**
 * The form and subject name the draft, so they must be those the hook uses; otherwise `empty` and
 * `refuse` would work on another draft than the one on the screen.
 */
const INSPECTION = { ...owner, form: 'equipment_inspection', subject: 'excavator' };
const COMMAND = { ...owner, form: 'site_machine', subject: 'excavator inspect' };
/**
 * The remaining fields of the chief's form, so that a refused inspection is stored with all of
 * them and not with verdict and note alone.
 */
const NO_COMMAND = { hours: '', litres: '', taskId: null, toWorkerId: null };

/**
 * The task "gard" belongs to "casa" in the mocked listing, so this page is about another site than
 * the default opening at "bloc".
 */
const GATE = { projectId: 'casa', taskId: 'gard' };

/**
 * The keys become the titles of the test groups.
 */
const FORMS: Record<string, Form> = {
  'a request for material': {
    // The site he is at comes in through the order of the sites, and the page he comes from
    // through the preset, which is null for a plain opening.
    useForm({ where, from = null }) {
      const { draft, ...form } = useRequestForm({
        isOpen: true,
        sites: placesOf(where),
        preset: from,
        onSaved: jest.fn(),
      });
      return {
        isTapped: draft.value?.urgency === 'critical',
        words: draft.value?.materialName,
        corrects: draft.meant?.corrects,
        place: { projectId: form.siteId, taskId: form.taskId },
        tap: () => form.edit({ urgency: 'critical' }),
        write: (materialName) => form.edit({ materialName }),
        chooseSite: form.chooseSite,
        chooseTask: form.chooseTask,
        makeTodays: form.makeTodays,
      };
    },
    empty: () => materialRequestDraftService.save(owner, materialRequestDraftService.empty()),
    refuse: (about) => materialRequestDraftService.refill(owner, { materialName: 'Var' }, about),
    chooses: true,
    from: GATE,
  },
  'a declaration of material': {
    useForm({ where, from = null }) {
      const { draft, ...form } = useUsageForm({
        isOpen: true,
        sites: placesOf(where),
        preset: from,
        onSaved: jest.fn(),
      });
      return {
        isTapped: draft.value?.unit === 'palet',
        words: draft.value?.materialName,
        corrects: draft.meant?.corrects,
        place: { projectId: form.siteId, taskId: form.taskId },
        tap: () => form.edit({ unit: 'palet' }),
        write: (materialName) => form.edit({ materialName }),
        chooseSite: form.chooseSite,
        chooseTask: form.chooseTask,
        makeTodays: form.makeTodays,
      };
    },
    empty: () => materialUseDraftService.save(owner, materialUseDraftService.empty()),
    refuse: (about) => materialUseDraftService.refill(owner, { materialName: 'Var' }, about),
    chooses: true,
    from: GATE,
  },
  'a problem': {
    useForm({ where, from }) {
      // This form takes no sites as an argument. They have to be set before the hook runs, so that
      // its mocked source answers with those of this opening.
      mockSites = placesOf(where);
      // Only the site of the page is passed in, which is why this form's `from` names no task.
      const { draft, ...form } = useProblemForm({ entryProjectId: from?.projectId ?? null, entryCategory: 'other' });
      return {
        isTapped: draft.value?.blocksWork === true,
        words: draft.value?.title,
        corrects: draft.meant?.corrects,
        place: { projectId: form.siteId, taskId: form.taskId },
        tap: () => form.edit({ blocksWork: true }),
        write: (title) => form.edit({ title }),
        chooseSite: form.chooseSite,
        chooseTask: form.chooseTask,
        makeTodays: form.makeTodays,
      };
    },
    empty: () => fieldIssueDraftService.save(GENERAL, fieldIssueDraftService.empty(GENERAL)),
    refuse: (about) => fieldIssueDraftService.refill(GENERAL, { title: 'Var' }, about),
    chooses: true,
    from: { projectId: 'casa', taskId: null },
  },
  'a journal entry': {
    useForm({ where }) {
      // The cast lets the test pass just the properties listed here.
      const form = useJournalForm({
        ...{ owner, todaysSite: where, ownSites: placesOf(where).projects, sitesState: 'ready', isOnline: true },
        nameOfSite: String,
      } as never);
      // The journal starts closed. It is opened during the render to spare the tests a step of
      // their own, and the condition keeps it from being opened again at each render.
      if (!form.isOpen) form.open();
      return {
        isTapped: form.value?.weather === 'rainy',
        words: form.value?.workDescription,
        corrects: form.meant?.corrects,
        place: { projectId: form.siteId, taskId: null },
        tap: () => form.choose({ weather: 'rainy' }),
        write: (workDescription) => form.type({ workDescription }),
        chooseSite: form.chooseSite,
      };
    },
    empty: () => journalDraftService.save(owner, journalDraftService.empty(owner)),
    refuse: (about) => journalDraftService.refill(owner, { workDescription: 'Var' }, about),
    chooses: true,
  },
  'a leave request': {
    // Takes no opening, as a leave request has no site. It shows no place either, so the checks of
    // place pass over it.
    useForm() {
      const { value, meant, editor } = useLeaveDraft(owner.companyId, owner.workerId);
      return {
        isTapped: value?.type === 'CM',
        words: value?.notes,
        corrects: meant?.corrects,
        tap: () => editor.update({ type: 'CM' }),
        write: (notes) => editor.update({ notes }),
      };
    },
    empty: () => leaveDraftService.save(owner, leaveDraftService.empty(owner)),
    refuse: (about) => leaveDraftService.refill(owner, { notes: 'Var' }, about),
    isOfNoSite: true,
  },
  'an inspection by whoever holds the machine': {
    // The site comes with the snapshot of the machine and cannot be chosen, so no place is shown
    // here.
    useForm({ where }) {
      const { inspection } = useEquipmentActions({
        ...{ subjectType: 'equipment', subjectId: 'excavator', actions: [] },
        snapshot: { subject: { projectId: where }, payload: {} },
      } as never);
      return {
        isTapped: inspection.value.verdict === 'defective',
        words: inspection.value.note,
        corrects: inspection.meant?.corrects,
        tap: () => inspection.edit({ verdict: 'defective' }),
        write: (note) => inspection.edit({ note }),
      };
    },
    empty: () => enteredDrafts.save(INSPECTION, {}),
    refuse: (about) => enterUnlessBegun(INSPECTION, { verdict: 'functional', note: 'Var' }, about),
  },
  'an inspection by the chief': {
    useForm({ where }) {
      const machine = { equipmentId: 'excavator', projectId: where, siteWorkers: [], custody: {} };
      // Set at each render, so that a rerender with another site also changes what the next query
      // answers.
      jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', machine });
      const panel = useMachinePanel({ ...owner, equipmentId: 'excavator' });
      // The machine arrives some renders later, and the inspection is opened only then; until
      // that, `open` may have to wait for the words.
      if (panel.machine && !panel.door) panel.open('inspect');
      return {
        isTapped: panel.form.verdict === 'defective',
        words: panel.form.note,
        corrects: panel.meant?.corrects,
        tap: () => panel.edit({ verdict: 'defective' }),
        write: (note) => panel.edit({ note }),
      };
    },
    empty: () => enteredDrafts.save(COMMAND, {}),
    refuse: (about) => enterUnlessBegun(COMMAND, { ...NO_COMMAND, verdict: 'functional', note: 'Var' }, about),
  },
};

const task = (subjectId: string, projectId: string) =>
  ({
    subject: { subjectType: 'task', subjectId, projectId },
    payload: { title: subjectId, status: 'assigned' },
  }) as never;

beforeAll(async () => {
  // Waits until the auth store has finished loading, because what it loads could otherwise replace
  // the worker signed in below. Each turn lets the event loop go round once.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
});

describe.each(Object.entries(FORMS))('%s', (_, { useForm, empty, refuse, from, chooses, isOfNoSite }) => {
  // Lets one round of the event loop pass inside act, so that promises already resolved and the
  // state they set are drawn before the next check.
  const settled = () => act(async () => void (await new Promise(setImmediate)));
  async function open(opening: Opening = { where: 'bloc' }) {
    const view = renderHook(useForm, { initialProps: opening });
    await waitFor(() => expect(view.result.current.words).toBeDefined());
    // The words can be there before sites and tasks are. Five rounds give reads that start one
    // after another time to finish before a test acts.
    for (let turn = 0; turn < 5; turn += 1) await settled();
    return view;
  }
  type View = Awaited<ReturnType<typeof open>>;
  // Takes the form from the latest render at the time of the call. Writes that follow one another
  // therefore go through separate calls, so that none uses a handler from before the last change.
  const doIn = ({ result }: View, what: (form: Shown) => void) => act(async () => what(result.current));

  beforeEach(async () => {
    now.mockReturnValue(officeTime.told(MONDAY));
    // Set again for each test, because one of them replaces the list with an empty one and that
    // would last.
    jest
      .mocked(agent.listMobileAgentRelease1FieldSubjects)
      .mockResolvedValue([task('gard', 'casa'), task('zid', 'bloc')]);
    await empty();
  });

  // A form without a place passes at once. For the others the inner expect throws on a difference,
  // so the result needs no check by the caller.
  const isAbout = (form: Shown, place: Place) => !form.place || expect(form.place).toEqual(place);
  const at = (projectId: string): Place => ({ projectId, taskId: null });
  const [bloc, casa] = [{ where: 'bloc' }, { where: 'casa' }];

  // Title, hours to wait and the second opening. The row with another site is left out for a form
  // that has none, as nothing would differ there.
  test.each<[string, number, Opening]>([
    ['an hour later', 1, bloc],
    ['the next day', 24, bloc],
    ...(isOfNoSite ? [] : [['an hour later at another site', 1, casa] as [string, number, Opening]]),
  ])('%s', async (when, hours, opening) => {
    const first = await open();
    await doIn(first, (form) => form.tap());
    // Writes a letter and takes it out again, so that the draft goes into the wait with a tap but
    // no words.
    for (const words of ['V', '']) await doIn(first, (form) => form.write(words));
    expect(first.result.current.isTapped).toBe(true);
    first.unmount();
    wait(hours);
    const { result } = await open(opening);
    // A bare tap lasts only for the same day and site. The title is compared in full, so both "the
    // next day" and "an hour later at another site" expect false.
    expect(result.current.isTapped).toBe(when === 'an hour later');
    isAbout(result.current, at(opening.where));
  });

  // Nothing is unmounted here, so the form has to notice the new day and the new site while it
  // stays open.
  test('overnight in the pocket, and on a page that stays', async () => {
    const view = await open();
    await doIn(view, (form) => form.tap());
    wait(24);
    view.rerender(casa);
    await settled();
    expect(view.result.current.isTapped).toBe(false);
    isAbout(view.result.current, at('casa'));
  });

  test('what he has written is of its day and site until he takes it out, and nothing of it is left then', async () => {
    const first = await open();
    await doIn(first, (form) => form.tap());
    await doIn(first, (form) => form.write('Var'));
    first.unmount();
    wait(24);
    // A day has passed and he is at "casa", but the written word holds the whole draft, tap
    // included, at "bloc".
    const next = await open(casa);
    expect(next.result.current).toMatchObject({ isTapped: true, words: 'Var' });
    isAbout(next.result.current, at('bloc'));
    await doIn(next, (form) => form.write(''));
    // Taking out the last word changes nothing while the form is open. The tap and the old site
    // are gone only at the next opening.
    expect(next.result.current.isTapped).toBe(true);
    isAbout(next.result.current, at('bloc'));
    next.unmount();
    const { result } = await open(casa);
    expect(result.current).toMatchObject({ isTapped: false, words: '' });
    isAbout(result.current, at('casa'));
  });

  test('a refused entry can be written anew until he leaves it', async () => {
    // Dated Sunday and placed at "hala", while the form is opened on Monday at "bloc", so that
    // "hala" can only have come from the refused entry.
    await refuse({ at: officeTime.told(MONDAY - 24 * HOUR), ...at('hala'), corrects: 'refused' });
    const view = await open();
    expect(view.result.current).toMatchObject({ words: 'Var', corrects: 'refused' });
    // Emptied, written anew and emptied again: the form goes on correcting the refused entry
    // through all three.
    for (const words of ['', 'Nisip', '']) await doIn(view, (form) => form.write(words));
    expect(view.result.current).toMatchObject({ words: '', corrects: 'refused' });
    isAbout(view.result.current, at('hala'));
    view.unmount();
    // He left it without words, so the link to the refused entry is gone and the form starts at
    // today's site.
    const { result } = await open();
    expect(result.current.corrects).toBeUndefined();
    isAbout(result.current, at('bloc'));
  });

  // A function that does nothing takes the place of `test`, so the case is not registered at all
  // and does not show up as skipped.
  const testOfChosenSite = chooses ? test : () => undefined;
  testOfChosenSite(
    'a site that he taps is that of the form while he is at it, and when he comes back to it',
    async () => {
      const view = await open();
      await doIn(view, (form) => form.chooseSite!('hala'));
      // His own site changes to "casa" under the open form, and the site he tapped must win over
      // it.
      view.rerender(casa);
      await settled();
      isAbout(view.result.current, at('hala'));
      view.unmount();
      const again = await open();
      isAbout(again.result.current, at('hala'));
      again.unmount();
      // The choice of "hala" was made while he was at "bloc". It survives a new opening there, but
      // not one at "casa".
      const moved = await open(casa);
      isAbout(moved.result.current, at('casa'));
    },
  );

  const testOfWayIn = from ? test : () => undefined;
  testOfWayIn('from a page it is about that each time, with what he has tapped there', async () => {
    const first = await open();
    await doIn(first, (form) => form.tap());
    first.unmount();
    const view = await open({ ...bloc, from });
    // The tap from the plain opening does not show up here, although only the way in differs.
    expect(view.result.current.isTapped).toBe(false);
    isAbout(view.result.current, from!);
    await doIn(view, (form) => form.tap());
    await doIn(view, (form) => form.chooseSite!('hala'));
    isAbout(view.result.current, at('hala'));
    view.unmount();
    wait(1);
    const again = await open({ ...bloc, from });
    expect(again.result.current.isTapped).toBe(true);
    // "hala" held while the form was open. Coming from the page again, an hour later, the site is
    // the page's once more, while the tap made there is kept.
    isAbout(again.result.current, from!);
    // A further tap must not bring the site he chose earlier back, either.
    await doIn(again, (form) => form.tap());
    isAbout(again.result.current, from!);
  });

  testOfWayIn('made of today there, what he wrote about another site is about that page', async () => {
    const first = await open({ ...bloc, from });
    await doIn(first, (form) => form.write('Var'));
    await doIn(first, (form) => form.chooseSite!('hala'));
    first.unmount();
    wait(24);
    const view = await open({ ...bloc, from });
    // By now the draft is of yesterday and about "hala". Making it today's keeps the word and
    // moves it to the site and task of the page he came from.
    await doIn(view, (form) => form.makeTodays!());
    expect(view.result.current.words).toBe('Var');
    isAbout(view.result.current, from!);
  });

  // The forms with a `from` are also those that offer chooseTask, so the same condition serves
  // here.
  const testOfTask = from ? test : () => undefined;
  testOfTask('a task that he has finished since is none of it', async () => {
    const first = await open();
    await doIn(first, (form) => form.chooseTask!('zid'));
    isAbout(first.result.current, { projectId: 'bloc', taskId: 'zid' });
    first.unmount();
    // Overrides the list from beforeEach, so "zid" is no longer among his tasks. The form drops
    // the task and stays at the site.
    jest.mocked(agent.listMobileAgentRelease1FieldSubjects).mockResolvedValue([]);
    const { result } = await open();
    isAbout(result.current, at('bloc'));
  });

  test('a tap on what is chosen already brings nothing back', async () => {
    const first = await open();
    await doIn(first, (form) => form.tap());
    first.unmount();
    wait(24);
    const view = await open();
    // The words are empty already, so this edit changes nothing. It must not count as work on
    // yesterday's draft and so revive its tap.
    await doIn(view, (form) => form.write(''));
    expect(view.result.current.isTapped).toBe(false);
  });
});
