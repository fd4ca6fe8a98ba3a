import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { alertService } from '@/services/feedback/alertService';
import { mayReport } from './reportChecks';

const step = (text: string, checked: boolean, required = true) => ({ id: text, text, checked, required });
const items = [step('Armătura e legată', true), step('Cofrajul e uns', false), step('Fă curat', false, false)];
const form = { hours: { value: {}, isFreeField: false }, photos: { unsent: false, readyEvidenceIds: [] } };

const handIn = jest.fn(async () => true);
const tell = jest.fn();

const ask = (steps: Partial<Parameters<typeof mayReport>[0]['steps']>) =>
  mayReport({ ...form, requiresPhoto: false, steps: { items: [], hasUnsavedTicks: false, handIn, ...steps } }, tell);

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
  expect(await ask({ items: [step('Armătura e legată', true)] })).toBe(true);
  expect(handIn).not.toHaveBeenCalled();
});

test('what is ticked and not saved goes before the report, which waits for it or goes without it', async () => {
  expect(await ask({ hasUnsavedTicks: true })).toBe(true);
  handIn.mockResolvedValueOnce(false);
  expect(await ask({ hasUnsavedTicks: true })).toBe(false);
  expect(tell).toHaveBeenCalledWith(expect.objectContaining({ title: 'Bifele sunt pe drum' }));
  expect(handIn).toHaveBeenCalledTimes(2);

  phone.network.disconnect();
  const answer = ask({ hasUnsavedTicks: true });
  await until(() => expect(alertService.current()?.title).toBe('Fără internet'));
  alertService.current()!.answer(1);
  expect([await answer, handIn.mock.calls.length]).toEqual([true, 2]);
});
