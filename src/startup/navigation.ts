/** The part of the router's state that the start-up effects read. */
export interface NavigationState {
  /** Present once the navigation is ready. */
  key?: string;
  /**
   * Position of the focused route in `routes`; without it the walk below stops.
   */
  index?: number;
  routes?: readonly { name?: string; state?: NavigationState }[];
}

/** The names of the open routes, from the outermost inwards. */
export function extractActiveRouteTrail(state: NavigationState | null | undefined): string[] {
  const trail: string[] = [];
  let current = state;
  // Tests the type and not the truth of the index, since 0 is the first route. An index outside
  // the list gives no route, and with it the end of the loop.
  while (current?.routes && typeof current.index === 'number') {
    const route: { name?: string; state?: NavigationState } | undefined = current.routes[current.index];
    const name = route?.name?.trim();
    // A route without a name is skipped, but its nested state is still followed.
    if (name) trail.push(name);
    current = route?.state;
  }
  return trail;
}

export function deriveVisibleScreenId(pathname: string | null, trail: readonly string[]): string | null {
  // The innermost name wins, and the path serves only when the trail is empty. A blank path
  // becomes null.
  return trail.at(-1) ?? (pathname?.trim() || null);
}

export type RouteClass =
  | 'worker_shell'
  | 'automation'
  | 'auth'
  | 'permissions'
  | 'attendance_review'
  | 'disputes'
  | 'hours'
  | 'calendar'
  | 'materials'
  | 'field_work'
  | 'onboarding'
  | 'dev_pilot'
  | 'tracking_consent'
  | 'other'
  | 'unknown';

// All paths here stand without the groups of the router, "(tabs)" and "(auth)".

const WORKER_SHELL_ROUTES: readonly string[] = [
  '/',
  '/index',
  '/pontaj',
  '/projects',
  '/daily-log',
  '/replay',
  '/profile',
  '/privacy',
  '/calibration',
  '/debug',
  '/notificari',
  '/conversatie',
  '/conversatii',
];

/**
 * Compared by their beginning, so `/ore` covers `/ore/luna` and `/teren` also covers `/teren-nou`.
 * An entry here need not have a class in `ROUTE_CLASSES`: `/concedii` is excluded and classed as
 * `other`.
 */
const EXCLUDED_ROUTE_PREFIXES: readonly string[] = [
  '/automation-status',
  '/automation/',
  '/login',
  '/magic-link',
  '/invite/',
  '/permissions-setup',
  '/attendance-review',
  '/contestatii',
  '/ore',
  '/calendar',
  '/materiale',
  '/cantitati',
  '/utilaje',
  '/utilaj-sef',
  '/teren',
  '/teren-detaliu',
  '/teren-problema',
  '/verificare',
  '/documente-teren',
  '/concedii',
  '/siguranta',
  '/onboarding-ghid',
  '/ds-catalog',
  '/tracking-consent',
  '/notice-document',
];

/** A path that ends in "/" stands for all paths below it. */
const ROUTE_CLASSES: Readonly<Partial<Record<RouteClass, readonly string[]>>> = {
  worker_shell: WORKER_SHELL_ROUTES,
  automation: ['/automation-status', '/automation/'],
  auth: ['/login', '/magic-link', '/invite/'],
  permissions: ['/permissions-setup'],
  attendance_review: ['/attendance-review'],
  disputes: ['/contestatii'],
  hours: ['/ore'],
  calendar: ['/calendar'],
  materials: ['/materiale'],
  field_work: [
    '/teren',
    '/teren-detaliu',
    '/teren-problema',
    '/verificare',
    '/documente-teren',
    '/cantitati',
    '/utilaje',
    '/utilaj-sef',
  ],
  onboarding: ['/onboarding-ghid'],
  dev_pilot: ['/ds-catalog'],
  tracking_consent: ['/tracking-consent'],
};

/** The router names a path with its groups or without them. */
function withoutGroups(path: string): string {
  // `/(tabs)/pontaj` becomes `/pontaj`, while `/(tabs)` alone leaves nothing and so becomes `/`.
  return path.replace(/\/\([^)/]*\)/g, '') || '/';
}

export function isWorkerShellRoute(path: string | null | undefined): boolean {
  // Wants the whole path, so `/pontaj/x` is not of the shell. It is not excluded either: both
  // tests can be false for one path.
  return Boolean(path) && WORKER_SHELL_ROUTES.includes(withoutGroups(path!));
}

export function isExcludedRoute(path: string | null | undefined): boolean {
  return Boolean(path) && EXCLUDED_ROUTE_PREFIXES.some((prefix) => withoutGroups(path!).startsWith(prefix));
}

/**
 * Without a path the answer is `unknown`; a path that no list holds is `other`.
 */
export function classifyRoute(path: string | null | undefined): RouteClass {
  if (!path) return 'unknown';
  const route = withoutGroups(path);
  // `/invite/abc` matches `/invite/`, but `/ore/luna` does not match `/ore`. The root is kept out
  // of the second rule, as every path begins with it.
  const isAmong = (paths: readonly string[]) =>
    paths.some((known) => route === known || (known !== '/' && known.endsWith('/') && route.startsWith(known)));
  // The first class that matches wins, in the order in which `ROUTE_CLASSES` is written.
  const found = Object.entries(ROUTE_CLASSES).find(([, paths]) => isAmong(paths));
  return found ? (found[0] as RouteClass) : 'other';
}
