/*
 * Runs the same two tests over four kinds of form, to hold them to one rule: taps can be begun and
 * taken back, but only written text stands against a refused entry. `FORMS` gives for each kind
 * its editor, its draft service and sample values; `describe.each` turns these into the values to
 * enter and those to expect. The drafts lie in storage shared by the tests, so each test begins by
 * discarding what the last one left.
 */
import '@simulator/testing/phone';
import { DraftEditor } from '@/services/fieldWork/issues/draftEditor';
import { fieldIssueDraftService } from '@/services/fieldWork/issues/fieldIssueDraftService';
import { JournalDraftEditor } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { journalDraftService } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import { materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { LeaveDraftEditor } from '@/services/submissions/leaveDraftEditor';
import { leaveDraftService } from '@/services/submissions/leaveDraftService';
import { officeTime } from '@/utils/time';
import { type Meant, type Place, placeIn, type SiteForm } from './meant';
import type { OpenDraft } from './openDraft';

const ION = { companyId: 'firma', workerId: 'ion' };
const PROBLEMS = { ...ION, entryProjectId: null, entryCategory: 'other' } as const;
/**
 * Month 5 is June: nine in the morning in Romania, on the day that the form is opened for below.
 */
const MONDAY = officeTime.told(Date.UTC(2026, 5, 15, 6));
const SCHOOL = { projectId: 'școala', taskId: 'zid' };
const BLOCK = { projectId: 'bloc', taskId: null };

interface Form {
  open(): OpenDraft<never, object> & {
    update(patch: object, here?: Place): void;
  };
  drafts: { refill(scope: object, written: object, about: Meant): Promise<void> };
  scope?: object;
  /** What can be chosen, and what stands there before. */
  choices: Record<string, [chosen: unknown, before: unknown]>;
  /** The field in which he writes, and what is there. */
  writes: [name: string, text: string];
  /** It is about days that are among its fields, and about no site. */
  isOfNoSite?: true;
}

const FORMS = {
  'a request for material': {
    open: () => new MaterialDraftEditor(materialRequestDraftService, ION),
    drafts: materialRequestDraftService,
    choices: { urgency: ['critical', 'normal'], unit: ['kg', 'buc'] },
    writes: ['materialName', 'Ciment'],
  },
  'a problem': {
    open: () => new DraftEditor(PROBLEMS),
    drafts: fieldIssueDraftService,
    scope: PROBLEMS,
    choices: { blocksWork: [true, false], severity: ['critical', 'medium'], category: ['weather', 'other'] },
    writes: ['title', 'Gol în placă'],
  },
  'a journal entry': {
    open: () => new JournalDraftEditor(ION),
    drafts: journalDraftService,
    choices: { weather: ['rainy', 'sunny'] },
    writes: ['workDescription', 'Cofraj'],
  },
  'a leave request': {
    open: () => new LeaveDraftEditor(ION),
    drafts: leaveDraftService,
    choices: { type: ['CM', 'CO'] },
    writes: ['startDate', '2026-07-01'],
    isOfNoSite: true,
  },
} as unknown as Record<string, Form>;

const now = jest.spyOn(officeTime, 'now');

describe.each(Object.entries(FORMS))('in %s', (_, { open, drafts, scope = ION, choices, writes, isOfNoSite }) => {
  const [written, text] = writes;
  // For a request, 0 gives urgency critical and unit kg, 1 gives normal and buc.
  const each = (at: 0 | 1) => Object.fromEntries(Object.entries(choices).map(([name, pair]) => [name, pair[at]]));
  const [chosen, before] = [each(0), each(1)];
  /** As after the process has ended. */
  async function comeBack() {
    // A new editor has nothing in memory, so what it shows was stored.
    const form = open();
    await form.load();
    return form;
  }
  const aboutOf = (form: Awaited<ReturnType<typeof comeBack>>) => form.meantOf(form.value!);

  beforeEach(async () => {
    now.mockReturnValue(MONDAY);
    await (await comeBack()).discard();
  });

  test('what was tapped is begun until it is taken back', async () => {
    const form = await comeBack();
    form.openFor({ day: '2026-06-15', ...BLOCK });
    form.update(chosen, BLOCK);
    // Taps fix no day or site, hence nothing that it is about.
    expect([form.isBegun, aboutOf(form)]).toEqual([true, undefined]);
    form.update(before, BLOCK);
    expect(form.isBegun).toBe(false);
    if (isOfNoSite) return;
    form.update(placeIn(form.value as SiteForm, SCHOOL), BLOCK);
    expect(form.isBegun).toBe(true);
    // Back at the site of the opening, whatever `here` says: the opening is what taps are measured
    // against.
    form.update(placeIn(form.value as SiteForm, BLOCK), SCHOOL);
    expect(form.isBegun).toBe(false);
  });

  test('only what was written stands against a refused entry', async () => {
    const refused = { at: MONDAY, ...SCHOOL, corrects: 'refused' };
    const form = await comeBack();
    form.update(chosen, BLOCK);
    // Nothing waits for the edit above, as saves and refills of one key take turns. The refill
    // finds taps without words and starts from an empty form, so the choices are back at `before`.
    await drafts.refill(scope, { [written]: text }, refused);
    const correction = await comeBack();
    expect(correction.value).toMatchObject({ ...before, [written]: text });
    expect(aboutOf(correction)).toMatchObject({ corrects: 'refused' });
    // Without its words the correction still knows what it corrects, but that alone does not make
    // it begun.
    correction.update({ [written]: '' }, BLOCK);
    expect(correction.isBegun).toBe(false);

    await correction.discard();
    correction.update({ [written]: text }, BLOCK);
    // Now there are words, so the refill keeps the stored draft and `chosen` goes nowhere.
    await drafts.refill(scope, chosen, refused);
    expect((await comeBack()).value).toMatchObject({ ...before, [written]: text });
  });
});
