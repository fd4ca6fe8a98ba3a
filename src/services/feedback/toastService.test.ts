/*
 * Checks which notices listeners of the toast service hear, and which ids callers get. Each test
 * has a new service, so ids start at `toast-1`, and one listener collects everything in `heard`.
 */
import { type ToastMessage, ToastService } from './toastService';

let toasts: ToastService;
let heard: ToastMessage[];

beforeEach(() => {
  toasts = new ToastService();
  heard = [];
  toasts.subscribe((toast) => heard.push(toast));
});

test('a repeat of one of the last five toasts is not shown again', () => {
  const first = toasts.warning('Esti offline', 'acum');
  // Type and message decide what a repeat is: the missing description changes nothing, the other
  // type makes a new toast.
  expect([first, toasts.warning('Esti offline'), toasts.error('Esti offline')]).toEqual([
    'toast-1',
    'toast-1',
    'toast-2',
  ]);
  for (const message of ['b', 'c', 'd']) toasts.info(message);
  // With b, c and d five toasts are remembered and the warning is the oldest of them. Then e, as
  // `toast-6`, pushes it out, so it is shown again as `toast-7`.
  expect(toasts.warning('Esti offline')).toBe('toast-1');
  toasts.info('e');
  expect(toasts.warning('Esti offline')).toBe('toast-7');
  expect(heard).toHaveLength(7);
});

test('only toasts that stay are dismissed together', () => {
  const staying = ['a', 'b', 'c'].map((message) => toasts.show({ type: 'info', message, duration: 0 }));
  toasts.success('passes');
  toasts.dismiss(staying[1]!);
  toasts.dismiss('never shown');
  // Forgets what was heard so far, leaving only the withdrawals; the second `dismissAll` finds
  // nothing more to withdraw.
  heard.length = 0;
  toasts.dismissAll();
  toasts.dismissAll();
  expect(heard).toEqual([staying[0], staying[2]].map((id) => ({ id, type: 'info', message: '', _dismiss: true })));
});

test('coming online withdraws the offline toast, once', () => {
  const id = toasts.offline();
  toasts.online();
  toasts.online();
  expect(heard.map((toast) => [toast.id, toast._dismiss])).toEqual([
    [id, undefined],
    [id, true],
  ]);
  // The withdrawn toast is still among the remembered ones, so its id is answered and nothing is
  // heard.
  expect(toasts.offline()).toBe(id);
  expect(heard).toHaveLength(2);
});

test('a listener leaves once, and a reset starts anew', () => {
  const leave = toasts.subscribe(() => heard.push({} as ToastMessage));
  expect([leave(), leave()]).toEqual([true, false]);
  toasts.info('a');
  toasts.reset();
  expect(toasts.info('a')).toBe('toast-1');
  // Only the first toast was heard, and once: the second listener had left, and the reset removed
  // the other.
  expect(heard).toHaveLength(1);
});

test('ready-made toasts say what they should', () => {
  toasts.achievement('Prima zi', 0);
  toasts.achievement('A doua zi', 15);
  toasts.checkInSuccess('Depou');
  toasts.checkOutSuccess();
  toasts.error('x');
  expect(heard.map(({ description, duration }) => [description, duration])).toEqual([
    [undefined, 5000],
    ['+15 XP', 5000],
    ['La Depou', undefined],
    ['Odihna bine meritata!', undefined],
    [undefined, 6000],
  ]);
});
