type Params = Readonly<Record<string, unknown>>;

/** The value that counts where a parameter came several times. */
const firstOf = (param: unknown): unknown => (Array.isArray(param) ? (param[0] ?? '') : param);

/** The link that led to the route, put together again from what the route was given. */
export function buildQaDeepLink(params: Params): string {
  const pairs = Object.entries(params).flatMap(([name, param]) => {
    const value = firstOf(param);
    return value === undefined || value === null
      ? []
      : [`${encodeURIComponent(name)}=${encodeURIComponent(`${value}`)}`];
  });
  return pairs.length > 0 ? `kestrane://qa?${pairs.join('&')}` : 'kestrane://qa';
}

/** A support state is to be seen where attendance is shown, except for the lack of consent, which has its own screen. */
export function routeAfter(params: Params): '/(tabs)/pontaj' | '/' {
  const isOnAttendance =
    firstOf(params.qa_scenario) === 'attendance_support_surface' && firstOf(params.surface) !== 'consent_missing';
  return isOnAttendance ? '/(tabs)/pontaj' : '/';
}
