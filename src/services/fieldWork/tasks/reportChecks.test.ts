import { until } from '@simulator/testing/until';
import { alertService } from '@/services/feedback/alertService';
import { mayReport } from './reportChecks';

const step = (text: string, checked: boolean, required = true) => ({ id: text, text, checked, required });
const items = [step('Armătura e legată', true), step('Cofrajul e uns', false), step('Fă curat', false, false)];
const form = { hours: { value: {}, isFreeField: false }, photos: { unsent: false, readyEvidenceIds: [] } };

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
    const answer = ask({ items });
    expect(alertService.current()?.message).toMatch(/^• Cofrajul e uns\n\nDupă trimitere/);
    alertService.current()!.answer(button);
    expect(await answer).toBe(goes);
  }
  const done = [step('Armătura e legată', true)];
  expect(await ask({ items: done })).toBe(true);
  const answer = ask({ items: done, areRefused: true });
  expect(alertService.current()?.message).toMatch(/^• Armătura e legată\n\n/);
  alertService.current()!.answer(0);
  expect(await answer).toBe(false);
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
    await until(() => expect(alertService.current()?.title).toBe('Bife nesalvate'));
    alertService.current()!.answer(button);
    expect(await answer).toBe(goes);
  }
});
