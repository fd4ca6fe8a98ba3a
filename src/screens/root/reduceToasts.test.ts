/*
 * Replays short sequences of ids through the reducer, starting from an empty list, and compares
 * the ids left over.
 */
import type { ToastMessage } from '@/services/feedback/toastService';
import { reduceToasts } from './reduceToasts';

const toast = (id: string, _dismiss?: true): ToastMessage => ({ id, type: 'info', message: id, _dismiss });

test.each([
  [
    ['a', 'b'],
    ['a', 'b'],
  ],
  [
    ['a', 'b', 'c', 'd'],
    ['b', 'c', 'd'],
  ],
  [
    ['a', 'b', 'a'],
    ['b', 'a'],
  ],
  [['a', 'b', '-a'], ['b']],
  [['a', '-b'], ['a']],
])('the messages %j leave %j on the screen', (messages, left) => {
  // A leading minus stands for a dismissal: `-a` becomes id `a` with `_dismiss` set. Dismissing an
  // unknown id changes nothing.
  const shown = messages.reduce<readonly ToastMessage[]>(
    (toasts, id) => reduceToasts(toasts, id.startsWith('-') ? toast(id.slice(1), true) : toast(id)),
    [],
  );
  expect(shown.map(({ id }) => id)).toEqual(left);
});
