/*
 * Drives `DisplayLanguage` with hand-made stores, so that each test decides when and how the store
 * answers. `startWith` serves the stores that answer or fail at once; the tests about timing build
 * their own instance and keep the `resolve` of the pending read in `answer`. `start` calls
 * `getItem` before its first wait, so `answer` is already set when `start()` returns.
 */
import { DisplayLanguage } from './language';

/**
 * An `Error` as `stored` makes the read fail; anything else is what the read returns. `writes`
 * gathers the stored values, by which a test can prove that detection stores nothing.
 */
async function startWith(stored: string | null | Error, languages: string[]) {
  const writes: string[] = [];
  const language = new DisplayLanguage({
    store: {
      getItem: async () => {
        if (stored instanceof Error) throw stored;
        return stored;
      },
      setItem: async (_key, value) => {
        writes.push(value);
      },
    },
    languages: () => languages,
  });
  await language.start();
  return { language, writes };
}

describe('the language at start', () => {
  // 'fr' is not a supported choice and counts as none. Of ['de', 'en'] only the first is asked, so
  // the result is Romanian although 'en' follows.
  test.each<[string | null, string[], string]>([
    ['en', ['ro'], 'en'],
    ['ro', ['en'], 'ro'],
    ['fr', ['en'], 'en'],
    ['', ['de', 'en'], 'ro'],
    [null, ['en', 'ro'], 'en'],
    [null, [], 'ro'],
  ])('choice %j on a phone that prefers %j gives %s', async (stored, languages, expected) => {
    const { language, writes } = await startWith(stored, languages);
    expect(language.current()).toBe(expected);
    expect(writes).toEqual([]);
  });

  test('a store that cannot be read gives Romanian', async () => {
    const logged = jest.spyOn(console, 'error').mockImplementation();
    const failure = new Error('disk');
    const { language } = await startWith(failure, ['en']);
    expect(language.current()).toBe('ro');
    expect(logged).toHaveBeenCalledWith('[i18n] Error detecting language:', failure);
    logged.mockRestore();
  });

  test('a silent store holds nobody up for longer than five seconds, and its late answer counts', async () => {
    jest.useFakeTimers();
    let answer: (value: string) => void = () => undefined;
    const getItem = () => new Promise<string>((resolve) => (answer = resolve));
    const language = new DisplayLanguage({ store: { getItem, setItem: async () => undefined }, languages: () => [] });
    const isReady = jest.fn();
    const started = language.start().then(isReady);
    // The limit passes while the read is still pending: `start` settles, and with nothing chosen
    // `current` gives 'ro'.
    await jest.advanceTimersByTimeAsync(5000);
    expect([isReady.mock.calls.length, language.current()]).toEqual([1, 'ro']);
    answer('en');
    await started;
    // The read goes on behind the settled `start`; this lets its remaining promise steps run
    // before the language is looked at.
    await jest.advanceTimersByTimeAsync(0);
    expect(language.current()).toBe('en');
    jest.useRealTimers();
  });

  test('a choice made while the store is still being read stays', async () => {
    let answer: (value: string | null) => void = () => undefined;
    const language = new DisplayLanguage({
      store: {
        getItem: () =>
          new Promise((resolve) => {
            answer = resolve;
          }),
        setItem: async () => undefined,
      },
      languages: () => [],
    });
    const started = language.start();
    await language.change('en');
    // With no stored choice and no phone languages, detection ends in 'ro', which must not replace
    // the 'en' chosen meanwhile.
    answer(null);
    await started;
    expect(language.current()).toBe('en');
  });

  test('a choice that could not be stored changes nothing', async () => {
    const language = new DisplayLanguage({
      store: { getItem: async () => null, setItem: () => Promise.reject(new Error('full')) },
      languages: () => [],
    });
    await language.start();
    // `change` stores first and switches afterwards, so a failed write leaves the old language in
    // place.
    await expect(language.change('en')).rejects.toThrow('full');
    expect(language.current()).toBe('ro');
  });
});
