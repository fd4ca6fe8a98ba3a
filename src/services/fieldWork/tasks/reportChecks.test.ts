/*
 * Checks the questions that mayReport asks before a completion report goes. Each case starts it
 * without awaiting, reads the alert on display, presses a button by its index and only then awaits
 * the result. Button 0 goes back and button 1 sends anyway.
 */
import { until } from '@simulator/testing/until';
import { alertService } from '@/services/feedback/alertService';
import { mayReport } from './reportChecks';

const step = (text: string, checked: boolean, required = true) => ({ id: text, text, checked, required });
const items = [step('Armătura e legată', true), step('Cofrajul e uns', false), step('Fă curat', false, false)];
/**
 * An empty object is still a truthy value, so the hours never stand in the way here.
 */
const form = {
  hours: { value: {}, isFreeField: false },
  photos: { unsent: false, unheard: true, readyEvidenceIds: [] },
};

const save = jest.fn(async () => true);

const ask = (steps: Partial<Parameters<typeof mayReport>[0]['steps']>) =>
  mayReport(
    { ...form, requiresPhoto: false, steps: { items: [], hasUnsavedTicks: false, areRefused: false, save, ...steps } },
    jest.fn(),
  );

test('a report names the required steps that stay open, and goes only when the worker wants it so', async () => {
  for (const [button, goes] of [
    [0, false],
    [1, true],
  ] as const) {
    // Awaiting here would hang: the promise settles only once the alert is answered. The alert is
    // already up on the next line, as nothing is awaited before it is shown.
    const answer = ask({ items });
    expect(alertService.current()?.message).toMatch(/^• Cofrajul e uns\n\nDupă trimitere/);
    alertService.current()!.answer(button);
    expect(await answer).toBe(goes);
  }
  const done = [step('Armătura e legată', true)];
  expect(await ask({ items: done })).toBe(true);
  // When the office refused the saved steps, a ticked required step counts as open too.
  const answer = ask({ items: done, areRefused: true });
  expect(alertService.current()?.message).toMatch(/^• Armătura e legată\n\n/);
  alertService.current()!.answer(0);
  expect(await answer).toBe(false);
  // None of these forms has unsaved ticks, so saving is skipped.
  expect(save).not.toHaveBeenCalled();
});

test('what is ticked and not saved is stored before the report, which goes without it only when the worker wants it so', async () => {
  expect(await ask({ hasUnsavedTicks: true })).toBe(true);
  save.mockResolvedValue(false);
  for (const [button, goes] of [
    [0, false],
    [1, true],
  ] as const) {
    const answer = ask({ hasUnsavedTicks: true });
    // Here the alert comes only after save has resolved to false, so it has to be waited for.
    await until(() => expect(alertService.current()?.title).toBe('Bife nesalvate'));
    alertService.current()!.answer(button);
    expect(await answer).toBe(goes);
  }
});

test('a photo is told as not sent unless only its answer was lost', async () => {
  const steps = { items: [], hasUnsavedTicks: false, areRefused: false, save };
  for (const [unheard, message] of [
    [false, /^O poză nu s-a trimis încă/],
    [true, /^Nu avem încă confirmarea/],
  ] as const) {
    // Once the worker agrees, the form is checked again with unsent set to false, and passes
    // because no photo is required.
    const photos = { unsent: true, unheard, readyEvidenceIds: [] };
    const answer = mayReport({ ...form, photos, steps, requiresPhoto: false }, jest.fn());
    expect(alertService.current()?.message).toMatch(message);
    alertService.current()!.answer(1);
    expect(await answer).toBe(true);
  }
});
