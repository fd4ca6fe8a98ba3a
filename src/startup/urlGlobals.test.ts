/*
 * Exercises the URL guard on plain objects, so the real globals of the test process are not
 * pinned. The tables vary which classes are there beforehand. The later tests cover the added
 * canParse and the two ways in which the guard refuses to go on.
 */
import { preserveNativeUrlGlobals } from './urlGlobals';

class OwnUrl {}
class OwnParams {}
const loadOwn = jest.fn(() => ({ URL: OwnUrl, URLSearchParams: OwnParams }));

/**
 * Configurable, because the guard can pin just a property that may still be redefined.
 */
const data = (value: unknown) => ({ value, configurable: true, writable: true, enumerable: true });

beforeEach(() => {
  loadOwn.mockClear();
  jest.spyOn(console, 'error').mockImplementation();
});

// In the last case both names exist and still count as absent: a getter has no value to read, and
// 5 is no class.
test.each([
  ['existing_global', { URL: data(URL), URLSearchParams: data(URLSearchParams) }, [URL, URLSearchParams]],
  ['mixed', { URLSearchParams: data(URLSearchParams) }, [OwnUrl, URLSearchParams]],
  ['app_local', {}, [OwnUrl, OwnParams]],
  ['app_local', { URL: { get: () => URL, configurable: true }, URLSearchParams: data(5) }, [OwnUrl, OwnParams]],
])('%s: classes that are there stay, the others are completed and all are pinned', (source, globals, classes) => {
  const target = Object.defineProperties({}, globals as PropertyDescriptorMap) as Record<string, unknown>;
  const result = preserveNativeUrlGlobals(target, loadOwn);
  expect(result).toMatchObject({ source, applied: true, usedExistingUrl: classes[0] === URL });
  expect([target.URL, target.URLSearchParams]).toEqual(classes);
  expect(loadOwn).toHaveBeenCalledTimes(source === 'existing_global' ? 0 : 1);
  // Redefining a property that is not configurable throws, which shows the pin from the outside.
  expect(() => Object.defineProperty(target, 'URL', { get: () => OwnUrl })).toThrow(TypeError);
  // A second call finds the pinned classes and accepts them as they are.
  expect(preserveNativeUrlGlobals(target, loadOwn)).toMatchObject({ source: 'existing_global', applied: true });
});

test('a class without canParse learns it', () => {
  class Picky {
    constructor(input: string, base = '') {
      if (!(base + input).startsWith('https:')) throw new TypeError('Invalid URL');
    }
  }
  preserveNativeUrlGlobals({}, () => ({ URL: Picky, URLSearchParams: OwnParams }));
  const { canParse } = Picky as unknown as typeof URL;
  expect([canParse('https://a'), canParse('/b', 'https://a'), canParse('x')]).toEqual([true, true, false]);
});

test('a guard that cannot hold stops the start and says why', () => {
  expect(() => preserveNativeUrlGlobals({}, () => ({ URL: OwnUrl }))).toThrow(
    '[NativeUrlGuard] Unable to resolve native URL constructors. source=app_local reason=installed_app_local_url_implementations',
  );
  // The getter hides its class from the guard, which then chooses OwnUrl but cannot redefine the
  // property. Reading it back does not give OwnUrl, so the guard throws.
  const locked = Object.defineProperty({}, 'URL', { get: () => URL, configurable: false });
  expect(() => preserveNativeUrlGlobals(locked, loadOwn)).toThrow(
    /^\[NativeUrlGuard\] Failed to freeze native URL globals before/,
  );
});
