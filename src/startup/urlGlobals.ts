/**
 * Settles which URL and URLSearchParams classes the program uses and makes the two global
 * properties impossible to redefine. Classes already present as plain values are kept, and the
 * others come from a loader that is called just when one is lacking. Both are then pinned and read
 * back, and a result is returned if both pins hold. Otherwise the guard logs its findings and
 * throws, so a caller never receives a result with applied set to false. A separate function
 * describes the current state of a global without changing it.
 */
type GlobalName = 'URL' | 'URLSearchParams';
type GlobalClass = abstract new (...args: never[]) => unknown;
type UrlClasses = Partial<Record<GlobalName, unknown>>;

export interface NativeUrlGuardResult {
  source: 'existing_global' | 'mixed' | 'app_local';
  applied: boolean;
  reason: string;
  usedExistingUrl: boolean;
  usedExistingUrlSearchParams: boolean;
  urlDescriptorFrozen: boolean;
  urlSearchParamsDescriptorFrozen: boolean;
}

/**
 * Null means that there is nothing to tell: no such property, or, for writable and valueType, a
 * property with a getter or setter instead of a value.
 */
export interface GlobalConstructorDescription {
  hasOwnProperty: boolean;
  configurable: boolean | null;
  writable: boolean | null;
  enumerable: boolean | null;
  hasGetter: boolean;
  hasSetter: boolean;
  valueType: string | null;
}

const REASONS = {
  existing_global: 'preserved_existing_global_url_implementations',
  mixed: 'completed_missing_global_url_implementations_from_app_local_runtime',
  app_local: 'installed_app_local_url_implementations',
};

/**
 * Works from the descriptor and never reads the property, so a getter that loads a class on first
 * use is not set off. Such a property gives hasGetter true and valueType null.
 */
export function describeGlobalConstructor(name: GlobalName): GlobalConstructorDescription {
  const descriptor = Object.getOwnPropertyDescriptor(globalThis, name);
  const isData = descriptor !== undefined && 'value' in descriptor;
  return {
    hasOwnProperty: descriptor !== undefined,
    configurable: descriptor?.configurable ?? null,
    writable: isData ? (descriptor.writable ?? null) : null,
    enumerable: descriptor?.enumerable ?? null,
    hasGetter: typeof descriptor?.get === 'function',
    hasSetter: typeof descriptor?.set === 'function',
    valueType: isData ? typeof descriptor.value : null,
  };
}

/** The runtime set-up brings the application's own classes behind getters: reading these loads the classes. */
function loadAppLocalUrlConstructors(): UrlClasses {
  return { URL: globalThis.URL, URLSearchParams: globalThis.URLSearchParams };
}

/**
 * Takes a class stored as a plain value on the object itself. A getter has no value in its
 * descriptor, so it counts as absent and is not run.
 */
function existingClass(target: object, name: GlobalName): GlobalClass | null {
  const value: unknown = Object.getOwnPropertyDescriptor(target, name)?.value;
  return typeof value === 'function' ? (value as unknown as GlobalClass) : null;
}

/**
 * Gives the class a canParse if it has none, by trying the constructor: whatever it throws means
 * false. It is set on the class itself, so code that already holds the class gets it too.
 */
function offerCanParse(UrlClass: GlobalClass): void {
  if (typeof (UrlClass as { canParse?: unknown }).canParse === 'function') return;
  Object.defineProperty(UrlClass, 'canParse', {
    value(input: string, base?: string) {
      try {
        new (UrlClass as unknown as typeof URL)(input, base);
        return true;
      } catch {
        return false;
      }
    },
    writable: true,
    configurable: true,
    enumerable: false,
  });
}

/**
 * Pins one class and tells whether the pin holds. An existing property keeps its enumerability,
 * and a plain value also its writable flag. One that was absent or had a getter becomes writable.
 */
function freezeGlobalConstructor(target: object, name: GlobalName, value: GlobalClass): boolean {
  const earlier = Object.getOwnPropertyDescriptor(target, name);
  // A property that is already locked is left alone, because redefining it with another class
  // would throw a bare TypeError. The check below then decides: true if it holds the wanted class,
  // false if not.
  if (!earlier || earlier.configurable) {
    Object.defineProperty(target, name, {
      value,
      configurable: false,
      enumerable: earlier?.enumerable ?? false,
      writable: earlier && 'value' in earlier ? earlier.writable : true,
    });
  }
  const pinned = Object.getOwnPropertyDescriptor(target, name);
  return pinned?.configurable === false && pinned.value === value;
}

/**
 * The return type never lets callers write 'return fail(...)' and lets TypeScript treat both
 * classes as present afterwards.
 */
function fail(reason: string, result: NativeUrlGuardResult): never {
  const message = `[NativeUrlGuard] ${reason}. source=${result.source ?? 'unknown'} reason=${result.reason ?? 'unknown'}`;
  console.error(message, result);
  throw new Error(message);
}

/** Pins the URL classes, so that no library loaded later replaces them by one that parses addresses differently. */
export function preserveNativeUrlGlobals(
  target: object = globalThis,
  loadOwnClasses: () => UrlClasses = loadAppLocalUrlConstructors,
): NativeUrlGuardResult {
  const existing = { url: existingClass(target, 'URL'), params: existingClass(target, 'URLSearchParams') };
  // The loader stays untouched when both classes exist. It has to run before the pinning, since
  // the default one reads the very globals that are replaced below.
  const own = existing.url && existing.params ? {} : loadOwnClasses();
  // An existing class wins over the loaded one. With URLSearchParams alone present, URL comes from
  // the loader and the source is 'mixed'.
  const chosenUrl = existing.url ?? (own.URL as GlobalClass | undefined);
  const chosenParams = existing.params ?? (own.URLSearchParams as GlobalClass | undefined);

  let source: NativeUrlGuardResult['source'] = 'mixed';
  if (existing.url && existing.params) source = 'existing_global';
  else if (!existing.url && !existing.params) source = 'app_local';
  // Filled in step by step, so that a failure reports how far things got, for example URL pinned
  // but URLSearchParams not.
  const result: NativeUrlGuardResult = {
    source,
    applied: false,
    reason: REASONS[source],
    usedExistingUrl: existing.url !== null,
    usedExistingUrlSearchParams: existing.params !== null,
    urlDescriptorFrozen: false,
    urlSearchParamsDescriptorFrozen: false,
  };
  // Comes before the first change: if a class cannot be found, the target stays as it was.
  if (!chosenUrl || !chosenParams) return fail('Unable to resolve native URL constructors', result);

  offerCanParse(chosenUrl);
  result.urlDescriptorFrozen = freezeGlobalConstructor(target, 'URL', chosenUrl);
  result.urlSearchParamsDescriptorFrozen = freezeGlobalConstructor(target, 'URLSearchParams', chosenParams);
  result.applied = result.urlDescriptorFrozen && result.urlSearchParamsDescriptorFrozen;
  return result.applied ? result : fail('Failed to freeze native URL globals before the phone bootstrap', result);
}

export function runNativeUrlPreservation(): NativeUrlGuardResult {
  return preserveNativeUrlGlobals();
}
