/*
 * Lets AsyncStorage's native calls run on the phone's key-value store. Promises of the store are
 * turned into callbacks, which enter guards; a failure becomes a list with one message, however
 * many keys were asked for.
 */
import type { Modules, Process } from '../parts';

type Done<Value> = (errors: { message: string }[] | null, value?: Value) => void;

/** Android's key-value store answers the library by callbacks, for many keys at once. */
export function storageModules({ link, enter }: Process): Modules {
  const store = link.services.keyValue;
  const answer = <Value>(work: Promise<Value>, done: Done<Value>) => {
    work.then(
      enter((value) => done(null, value)),
      enter((error: Error) => done([{ message: error.message }])),
    );
  };
  return {
    RNCAsyncStorage: {
      multiGet(keys: string[], done: Done<[string, string | null][]>) {
        // Pairs come back in the order of the keys, whichever read ends first. One failed read
        // fails the whole call.
        answer(
          Promise.all(keys.map(async (key): Promise<[string, string | null]> => [key, await store.getItem(key)])),
          done,
        );
      },
      multiSet: (pairs: [string, string][], done: Done<unknown>) =>
        answer(Promise.all(pairs.map(([key, value]) => store.setItem(key, value))), done),
      multiRemove: (keys: string[], done: Done<unknown>) => answer(store.multiRemove(keys), done),
      getAllKeys: (done: Done<string[]>) => answer(store.getAllKeys(), done),
    },
  };
}
