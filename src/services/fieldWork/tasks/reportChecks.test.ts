import { alertService } from '@/services/feedback/alertService';
import { mayReport } from './reportChecks';

const step = (text: string, checked: boolean, required = true) => ({ id: text, text, checked, required });
const items = [step('Armătura e legată', true), step('Cofrajul e uns', false), step('Fă curat', false, false)];
const form = { hours: { value: {}, isFreeField: false }, photos: { unsent: false, readyEvidenceIds: [] } };

const ask = (steps: Parameters<typeof mayReport>[0]['steps']) =>
  mayReport({ ...form, requiresPhoto: false, steps }, () => undefined);

test('a report names the required steps that stay open, and goes only when the worker wants it so', async () => {
  for (const [button, goes] of [
    [0, false],
    [1, true],
  ] as const) {
    const answer = ask({ items, hasUnsavedTicks: false });
    expect(alertService.current()?.message).toMatch(/^• Cofrajul e uns\n\nDupă trimitere/);
    alertService.current()!.answer(button);
    expect(await answer).toBe(goes);
  }
  void ask({ items, hasUnsavedTicks: true });
  expect(alertService.current()?.message).toContain('Salvează pașii');
  alertService.current()!.answer(0);
  expect(await ask({ items: [step('Armătura e legată', true)], hasUnsavedTicks: false })).toBe(true);
});
