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
import { chosenPlaceOf, type Meant, type Place, type SiteForm } from './meant';
import type { OpenDraft } from './openDraft';

const ION = { companyId: 'firma', workerId: 'ion' };
const PROBLEMS = { ...ION, entryProjectId: null, entryCategory: 'other' } as const;
const MONDAY = officeTime.told(Date.UTC(2026, 5, 15, 6));
const TUESDAY = officeTime.told(MONDAY + 86_400_000);
const SCHOOL = { projectId: 'școala', taskId: 'zid' };
const BLOCK = { projectId: 'bloc', taskId: null };

interface Form {
  open(): OpenDraft<never, object> & {
    update(patch: object, here?: Place): void;
    choose(place: Place, here: Place): void;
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
  const each = (at: 0 | 1) => Object.fromEntries(Object.entries(choices).map(([name, pair]) => [name, pair[at]]));
  const [chosen, before] = [each(0), each(1)];
  /** As after the process has ended. */
  async function comeBack() {
    const form = open();
    await form.load();
    return form;
  }
  const aboutOf = (form: Awaited<ReturnType<typeof comeBack>>) => form.meantOf(form.value!);

  beforeEach(async () => {
    now.mockReturnValue(MONDAY);
    await (await comeBack()).discard();
  });

  test('what was only chosen is chosen when its worker comes back, and is about the day and site of what he writes', async () => {
    (await comeBack()).update(chosen, SCHOOL);
    now.mockReturnValue(TUESDAY);
    const form = await comeBack();
    expect(form.value).toMatchObject(chosen);
    expect([form.isBegun, aboutOf(form)]).toEqual([true, undefined]);
    form.update({ [written]: text }, BLOCK);
    now.mockReturnValue(officeTime.told(TUESDAY + 86_400_000));
    const later = await comeBack();
    expect(later.value).toMatchObject({ ...chosen, [written]: text });
    expect(aboutOf(later)).toMatchObject({ at: TUESDAY, ...(!isOfNoSite && BLOCK) });

    later.update({ [written]: '' }, BLOCK);
    const emptied = await comeBack();
    expect(emptied.value).toMatchObject({ ...chosen, [written]: '' });
    expect(aboutOf(emptied)).toBeUndefined();
    emptied.update(before, BLOCK);
    const untouched = await comeBack();
    expect(untouched.value).toMatchObject(before);
    expect(untouched.isBegun).toBe(false);
  });

  const testOfSite = isOfNoSite ? () => undefined : test;
  testOfSite('a site and task that he chose are chosen when he comes back, unless it opens for others', async () => {
    const form = await comeBack();
    const placeOf = ({ value }: typeof form) => chosenPlaceOf(value as SiteForm);
    form.choose(SCHOOL, BLOCK);
    form.update(chosen, SCHOOL);
    now.mockReturnValue(TUESDAY);
    const school = placeOf(form);
    expect(school).toMatchObject({ projectId: 'școala' });
    const next = await comeBack();
    expect([placeOf(next), aboutOf(next)]).toEqual([school, undefined]);
    for (const typed of [text, '']) next.update({ [written]: typed }, school);
    const emptied = await comeBack();
    expect([placeOf(emptied), aboutOf(emptied)]).toEqual([school, undefined]);
    emptied.update({ [written]: text }, school);
    expect(aboutOf(emptied)).toMatchObject({ at: TUESDAY, ...school });

    await emptied.discard();
    emptied.choose(SCHOOL, BLOCK);
    emptied.choose(BLOCK, school!);
    expect(emptied.isBegun).toBe(false);
    emptied.choose(SCHOOL, BLOCK);
    emptied.update({ [written]: text }, { projectId: 'hala', taskId: null });
    expect(aboutOf(emptied)).toMatchObject({ projectId: 'hala', taskId: null });
    await emptied.discard();
  });

  test('only what was written stands against a refused entry', async () => {
    const refused = { at: MONDAY, ...SCHOOL, corrects: 'refused' };
    const form = await comeBack();
    form.update(chosen, BLOCK);
    await drafts.refill(scope, { [written]: text }, refused);
    const correction = await comeBack();
    expect(correction.value).toMatchObject({ ...before, [written]: text });
    expect(aboutOf(correction)).toMatchObject({ corrects: 'refused' });

    await correction.discard();
    correction.update({ [written]: text }, BLOCK);
    await drafts.refill(scope, chosen, refused);
    expect((await comeBack()).value).toMatchObject({ ...before, [written]: text });
  });
});
