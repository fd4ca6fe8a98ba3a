/*
 * Runs the request and usage hooks through opening, writing, sending and reopening, with two
 * bridge calls replaced by mocks and one worker signed in for all tests. A test opens a form by
 * drawing the hook with other props, writes inside `act`, and then looks at the hook's result or
 * at what reached `record`. Drafts outlive the hook that wrote them, so tests share them: a test
 * that does not send its draft mostly empties it at its end.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import type { FieldAction } from '@/database/mobileAgentV1';
import type { AssignedProjectsState } from '@/services/fieldWork/assignedProjects';
import type { Place } from '@/services/foundation/drafts/meant';
import { emptyMaterialRequestDraft, materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { emptyMaterialUseDraft, materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import * as agent from '@/services/mobileAgent/bridge';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { kindOf } from '@/services/refusals/kinds';
import { useAuthStore } from '@/store/authStore';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { useRequestForm } from './useRequestForm';
import { useUsageForm } from './useUsageForm';

/**
 * Holds only the fields these tests need, hence the cast. The project name differs from the one
 * `sites` gives, 'Șantierul casa' against 'casa', which shows where a name was taken from.
 */
const task = (subjectId: string, projectId: string) =>
  ({
    subject: { subjectType: 'task', subjectId, projectId },
    payload: { title: subjectId, status: 'assigned', projectName: `Șantierul ${projectId}` },
  }) as never;

/**
 * The order counts: the first id is the site a form falls back on when nothing else decides. The
 * list is conclusive, so a site missing from it is really not offered.
 */
const sites = (...ids: string[]): AssignedProjectsState => ({
  kind: 'ready',
  projects: ids.map((id) => ({ id, name: id })),
  partial: false,
  offline: false,
  isConclusive: true,
});

// Jest lifts this above the imports, so the hooks get the mocked bridge too. The rest of the
// module stays real.
jest.mock('@/services/mobileAgent/bridge', () => ({
  ...jest.requireActual('@/services/mobileAgent/bridge'),
  listMobileAgentRelease1FieldSubjects: jest.fn(),
  recordMobileAgentRelease1FieldAction: jest.fn(),
}));
const record = jest.mocked(agent.recordMobileAgentRelease1FieldAction);

/**
 * What a test changes between two draws. Left out, `isOpen` is true and the sites are 'bloc' and
 * 'casa', in that order.
 */
interface Opening {
  preset: Place | null;
  isOpen?: boolean;
  offered?: AssignedProjectsState;
}

const occurredAt = officeTime.told(1_750_000_000_000);

/** A new drawing, and what it has read. */
const settled = () => act(async () => undefined);

/**
 * Hands `preset` on as the same object, because a new object counts as a new opening. Tests with a
 * fixed preset therefore build their props once, outside the callback of renderHook.
 */
const propsOf = ({ preset, isOpen = true, offered = sites('bloc', 'casa') }: Opening) => ({
  preset,
  isOpen,
  sites: offered,
  onSaved: () => undefined,
});

beforeAll(async () => {
  // Gives the event loop a turn until the store has done loading, so that the sign-in comes after
  // it.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  // Answers with the id it was given, as a phone that has stored the action. Tests clear the calls
  // with `mockClear`, which leaves this answer in place.
  record.mockImplementation(async ({ operationId }) => ({ status: 'recorded', id: operationId! }));
  jest
    .mocked(agent.listMobileAgentRelease1FieldSubjects)
    .mockResolvedValue([task('zid', 'bloc'), task('acoperiș', 'casa'), task('gard', 'casa')]);
});

test('what a form says of site and task is that of its opening, and a save does not bring them back', async () => {
  const { result, rerender } = renderHook((opening: Opening) => useUsageForm(propsOf(opening)), {
    initialProps: { preset: { projectId: 'casa', taskId: 'gard' } },
  });
  // Reads `result.current` at each call, since every draw replaces it; values taken out once would
  // stay those of the first draw.
  const place = () => {
    const { siteId, taskId } = result.current;
    return [siteId, taskId];
  };
  await waitFor(() => expect(place()).toEqual(['casa', 'gard']));
  // 'acoperiș' comes first in the mocked list, but the preset 'gard' is moved before it. 'zid'
  // belongs to 'bloc' and is not offered.
  expect(result.current.tasks.map(({ id }) => id)).toEqual(['gard', 'acoperiș']);

  // Nothing was typed: the next task counts.
  rerender({ preset: null, isOpen: false });
  await settled();
  rerender({ preset: { projectId: 'bloc', taskId: 'zid' } });
  await waitFor(() => expect(place()).toEqual(['bloc', 'zid']));

  act(() => result.current.pick({ materialId: 'm', name: 'Ciment', unit: 'sac' }));
  act(() => result.current.typeQuantity('2'));
  await act(async () => result.current.send());
  // The form was opened first for 'gard' and then for 'zid', with nothing typed between: only the
  // second may be sent.
  expect(record).toHaveBeenCalledWith(expect.objectContaining({ payload: expect.objectContaining({ taskId: 'zid' }) }));
  await settled();
  expect(result.current.isSaved).toBe(true);
  rerender({ preset: null, isOpen: false });
  rerender({ preset: null });
  // With no preset the site is the first offered again, and the task 'zid' that was just sent is
  // not carried over.
  expect(place()).toEqual(['bloc', null]);
});

test('who comes from a task that he has finished asks for none, also once he writes', async () => {
  const props = propsOf({ preset: { projectId: 'casa', taskId: 'terminată' } });
  const { result } = renderHook(() => useRequestForm(props));
  // 'terminată' is not among the tasks of 'casa', so the site of the preset holds while its task
  // gives way to null.
  await waitFor(() => expect(result.current).toMatchObject({ siteId: 'casa', taskId: null }));
  act(() => result.current.pick({ materialId: 'm', name: 'Ciment', unit: 'sac' }));
  await settled();
  expect(result.current.taskId).toBeNull();
  // The first writing puts the place into the draft as well. It must store the null, not the id
  // that the preset still carries.
  expect(result.current.draft.value).toMatchObject({ projectId: 'casa', taskId: null });
  // The material picked above would otherwise be a half-written request at the start of the next
  // test.
  await act(async () => materialRequestDraftService.save(BOGDAN, emptyMaterialRequestDraft()));
});

test('a form that was opened for a site that is no longer offered is for none until its worker chooses', async () => {
  const props = propsOf({ preset: { projectId: 'gone', taskId: 'zid' } });
  const { result } = renderHook(() => useRequestForm(props));
  const place = () => [result.current.siteId, result.current.taskId, result.current.canSend];
  // `canSend` is false also while the draft is null, so the check below would prove nothing before
  // this wait.
  await waitFor(() => expect(result.current.draft.value).not.toBeNull());
  expect(place()).toEqual([null, null, false]);
  act(() => result.current.pick({ materialId: 'm', name: 'Ciment', unit: 'sac' }));
  act(() => result.current.edit({ quantity: '2' }));
  // Material and quantity are both there now, and still it cannot be sent: isReady wants a site,
  // and the form must not slip to 'bloc', the first one offered.
  expect(place()).toEqual([null, null, false]);
  act(() => result.current.chooseSite('casa'));
  // The choice of a site is all that was missing. 'zid' does not come along, being a task of
  // 'bloc'.
  await waitFor(() => expect(place()).toEqual(['casa', null, true]));
  await act(async () => materialRequestDraftService.save(BOGDAN, emptyMaterialRequestDraft()));
});

test('a request from a task is for its site also before the phone has heard of that', async () => {
  // 'casa' is absent here, but the list is not conclusive, so its absence does not rule the site
  // out as it did for 'gone'.
  const offered = { ...sites('bloc'), offline: true, isConclusive: false };
  const props = propsOf({ preset: { projectId: 'casa', taskId: 'gard' }, offered });
  const { result } = renderHook(() => useRequestForm(props));
  const siteOfTask = { id: 'casa', name: 'Șantierul casa' };
  await waitFor(() => expect(result.current.sites.projects).toContainEqual(siteOfTask));
  act(() => result.current.pick({ materialId: 'm', name: 'Ciment', unit: 'sac' }));
  act(() => result.current.edit({ quantity: '2' }));
  record.mockClear();
  await act(async () => result.current.send());
  // Matching the whole array also fixes the number of calls: one, for the site of the task and not
  // for the offered 'bloc'.
  expect(record.mock.calls).toMatchObject([[{ subject: { subjectId: 'casa' }, payload: { taskId: 'gard' } }]]);
  await settled();
});

test('the site and task that he has only chosen are there when he opens the form again, but not from another task or site', async () => {
  const { result, rerender } = renderHook((opening: Opening) => useRequestForm(propsOf(opening)), {
    initialProps: { preset: null } as Opening,
  });
  await waitFor(() => expect(result.current.draft.value).not.toBeNull());
  const place = () => [result.current.siteId, result.current.taskId];
  act(() => result.current.chooseSite('casa'));
  act(() => result.current.chooseTask('gard'));
  // Each step closes the form and opens it anew. The preset in the second step wins for that
  // opening only, since the third finds the choice again. In the last, 'hala' has become the first
  // site, and the choice is dropped although 'casa' is still offered.
  for (const [opening, expected] of [
    [{ preset: null }, ['casa', 'gard']],
    [{ preset: { projectId: 'bloc', taskId: 'zid' } }, ['bloc', 'zid']],
    [{ preset: null }, ['casa', 'gard']],
    [{ preset: null, offered: sites('hala', 'casa') }, ['hala', null]],
  ] as const) {
    rerender({ preset: null, isOpen: false });
    rerender(opening);
    await settled();
    expect(place()).toEqual(expected);
  }
  await act(async () => materialRequestDraftService.save(BOGDAN, emptyMaterialRequestDraft()));
});

test('a request keeps the site whose task was chosen, and a half-written one its own', async () => {
  const { result, rerender } = renderHook((opening: Opening) => useRequestForm(propsOf(opening)), {
    initialProps: { preset: null } as Opening,
  });
  // 'bloc' has one task, so a length of one tells that the tasks have been read.
  await waitFor(() => expect(result.current.tasks).toHaveLength(1));
  act(() => result.current.chooseTask('zid'));
  // Now 'casa' is first and would be the site by default; the chosen task 'zid' keeps the request
  // at 'bloc'.
  rerender({ preset: null, offered: sites('casa', 'bloc') });
  await settled();
  expect(result.current.siteId).toBe('bloc');

  act(() => result.current.pick({ materialId: 'm', name: 'Ciment', unit: 'palet' }));
  // 'kg' is not the unit picked with 'm', so the id becomes null while the name 'Ciment' stays.
  act(() => result.current.chooseUnit('kg'));
  // A preset fills only a form in which nothing is written. This one has a material, so it keeps
  // its own site and task.
  rerender({ preset: { projectId: 'casa', taskId: 'gard' } });
  await settled();
  expect(result.current.draft.value).toMatchObject({
    ...{ projectId: 'bloc', taskId: 'zid' },
    ...{ materialName: 'Ciment', materialId: null, unit: 'kg' },
  });
  // Another site clears the task, because 'zid' does not exist at 'casa'.
  act(() => result.current.chooseSite('casa'));
  await settled();
  expect(result.current.draft.value).toMatchObject({ projectId: 'casa', taskId: null });
});

test('whatever is written first in a request is for the site that the worker saw', async () => {
  const { result, rerender } = renderHook((opening: Opening) => useRequestForm(propsOf(opening)), {
    initialProps: { preset: null } as Opening,
  });
  await waitFor(() => expect(result.current.draft.value).not.toBeNull());
  // Three ways to write first, each of which must fix the site. `chooseUnit` ignores the unit the
  // draft already has, so 'sac' must differ from that of an empty draft.
  const writings = [
    () => result.current.pick({ materialId: null, name: 'Sfoară', unit: 'buc' }),
    () => result.current.chooseUnit('sac'),
    () => result.current.edit({ quantity: '3' }),
  ];
  for (const write of writings) {
    // Empties the draft before each round, so that every writing is the first one in its request.
    act(() => result.current.draft.editor.update(emptyMaterialRequestDraft()));
    rerender({ preset: null });
    act(write);
    // The order changes after the writing. A form that had not stored its site would now move to
    // 'casa'.
    rerender({ preset: null, offered: sites('casa', 'bloc') });
    expect(result.current.siteId).toBe('bloc');
  }
  act(() => result.current.draft.editor.update(emptyMaterialRequestDraft()));
});

test('the details of a request stay open while he writes them anew, and are closed over the next one', async () => {
  const asked = { ...emptyMaterialRequestDraft(), materialName: 'Var', quantity: '2', notes: 'Alb' };
  // Saved before the hook is drawn, so that the form finds the notes 'Alb' on loading and opens
  // the details by itself.
  await materialRequestDraftService.save(BOGDAN, { ...asked, projectId: 'bloc' });
  const { result, rerender } = renderHook((isOpen: boolean) => useRequestForm(propsOf({ preset: null, isOpen })), {
    initialProps: true,
  });
  await waitFor(() => expect(result.current.showsDetails).toBe(true));
  // With '' the content no longer asks for open details; they stay because `edit` has marked them
  // as opened by hand.
  for (const notes of ['', 'Lavabil']) {
    act(() => result.current.edit({ notes }));
    expect(result.current.showsDetails).toBe(true);
  }
  await act(async () => result.current.send());
  // Closing and opening changes the key of that mark and so forgets it. The draft is empty after
  // sending, and the details start closed.
  rerender(false);
  rerender(true);
  expect(result.current).toMatchObject({ showsDetails: false, draft: { value: { notes: '' } } });
});

test('a request that was sent goes to the outbox also when its screen is left at once', async () => {
  const { result, unmount } = renderHook(() => useRequestForm(propsOf({ preset: null })));
  await waitFor(() => expect(result.current.draft.value).not.toBeNull());
  act(() => result.current.pick({ materialId: null, name: 'Sfoară', unit: 'buc' }));
  act(() => result.current.draft.editor.update({ quantity: '3' }));
  record.mockClear();
  // The screen goes while the promise is still pending, and only then is it awaited: the sending
  // must not depend on the hook being mounted.
  await act(async () => {
    const sending = result.current.send();
    unmount();
    await sending;
  });
  expect(record).toHaveBeenCalledTimes(1);
  // Read from the service, as the hook is gone. An empty draft shows that the request left the
  // form once it was recorded.
  expect(await materialRequestDraftService.load(BOGDAN)).toEqual(emptyMaterialRequestDraft());
});

// Each row gives the action, its hook, the amount in the refused action and the amount expected
// when it is sent again. The unit 'mc' is not one of the fixed ones and must come through
// reopening too.
test.each([
  ['material_request', useRequestForm, { quantity: 2, unit: 'mc' }, { quantity: 2 }],
  ['material_consumption', useUsageForm, { quantityMilli: 2500, unit: 'sac' }, { quantityMilli: 2500 }],
] as const)(
  'a refused %s opens with its content, and what is sent says that it takes its place',
  async (actionType, useForm, amount, sent) => {
    const refused = {
      ...{ ...BOGDAN, operationId: 'field:refused', actionType, occurredAt: 1_750_000_000_000 },
      subject: { subjectType: 'site', subjectId: 'șantierul de atunci', projectId: 'șantierul de atunci' },
      payload: { materialId: 'ciment', materialName: 'Ciment', ...amount },
    } as unknown as FieldAction;
    const { result, rerender } = renderHook((isOpen: boolean) => useForm(propsOf({ preset: null, isOpen })), {
      initialProps: true,
    });
    await waitFor(() => expect(result.current.draft.value).not.toBeNull());
    // Goes to the editor, which both hooks have, because their own functions for writing a
    // quantity differ.
    const write = (changes: object) => act(() => result.current.draft.editor.update(changes));
    // Puts the refused action back into the draft and waits until the open form shows it.
    const reopen = async () => {
      await act(() => kindOf(refused)!.reopen!(refused));
      await waitFor(() => expect(result.current.draft.value).toMatchObject({ materialName: 'Ciment' }));
    };
    await reopen();
    // Another figure is written where the refused one was.
    const { quantity } = result.current.draft.value!;
    // Clearing the quantity alone does not end the correction, as the material is still there. The
    // same figure is then written again.
    for (const text of ['', quantity]) write({ quantity: text });
    record.mockClear();
    await act(() => result.current.send());
    const { subject, occurredAt } = refused;
    // The correction names the action it replaces and keeps that one's site and time, though the
    // site is not among those offered.
    expect(record.mock.calls).toMatchObject([[{ corrects: 'field:refused', payload: sent, subject, occurredAt }]]);

    // A correction that was given up is none of what is asked for next.
    await reopen();
    // With name, quantity and id all empty, closing the form gives the correction up. What is
    // written next is a new request for 'bloc'.
    write({ materialName: '', quantity: '', materialId: null });
    rerender(false);
    rerender(true);
    write({ materialName: 'Var', quantity: '1', materialId: 'var' });
    await act(() => result.current.send());
    expect(record.mock.lastCall![0]).toMatchObject({ corrects: undefined, subject: { subjectId: 'bloc' } });
  },
);

test('what was sent when the process ended goes to the outbox as soon as the screen is open again', async () => {
  const asked = { ...emptyMaterialRequestDraft(), materialName: 'Var', quantity: '2' };
  const frozen = { ...asked, projectId: 'bloc', submission: { operationId: 'field:asked', occurredAt } };
  await materialRequestDraftService.save(BOGDAN, frozen);
  record.mockClear();
  // For one call only the phone does not take the action. The draft must then stay as it was, with
  // its submission, for another try.
  record.mockResolvedValueOnce({ status: 'disabled' } as never);
  // Closed on purpose: a submission found on loading is sent without the form being opened, and
  // once for each mounting.
  const first = renderHook(() => useRequestForm(propsOf({ preset: null, isOpen: false })));
  await waitFor(() => expect(record).toHaveBeenCalledTimes(1));
  await settled();
  expect(first.result.current.draft.value).toEqual(frozen);
  first.unmount();

  // He comes from a task meanwhile, and finds the form that he wants.
  const preset = { projectId: 'casa', taskId: 'gard' };
  const { result } = renderHook(() => useRequestForm(propsOf({ preset })));
  await waitFor(() => expect(result.current.draft.value).toMatchObject({ materialName: '', submission: null }));
  expect(result.current).toMatchObject({ siteId: 'casa', taskId: 'gard' });
  // What was left over is sent without the step that sets `isSaved`, so the worker sees his new
  // form and no message about the old one.
  expect(result.current.isSaved).toBe(false);
  // Both tries carry the stored id, so the second is the same request and not another one.
  expect(record.mock.calls.map(([{ operationId }]) => operationId)).toEqual(
    Array(2).fill(frozen.submission.operationId),
  );
});

test('a declaration that was being saved leaves the form also when its site is closed since', async () => {
  const used = { ...emptyMaterialUseDraft(), materialId: 'm', materialName: 'Ciment', quantity: '2' };
  const submission = { operationId: 'field:used', occurredAt, occurredOnDayKey: toRomaniaDateKey(occurredAt) };
  // 'hala' is not offered below. A draft with a submission counts as ready whatever the list says,
  // and keeps its own site.
  await materialUseDraftService.save(BOGDAN, { ...used, projectId: 'hala', submission });
  record.mockClear();
  const { result } = renderHook(() => useUsageForm(propsOf({ preset: null })));
  await waitFor(() => expect(result.current.draft.value).toMatchObject({ materialName: '', submission: null }));
  expect(record.mock.calls).toMatchObject([[{ subject: { subjectId: 'hala' } }]]);
});
