/*
 * Starts from one baseline worker, who stands on his only site in automatic mode, and changes just
 * the facts that a case is about. The derived view is then read in three ways: its status goes
 * through resolveMapStatus to give the line over the map, the view itself goes to
 * resolveMapHeight, and the remaining tests look at single fields. Nothing is mocked, so the texts
 * expected here also depend on the modules that derivePontajView calls. The shared constants are
 * spread into new objects and never changed, so the order of the tests does not matter.
 */
import { resolveMapStatus } from '@/components/pontaj/mapStatus';
import { BLOCKED_HEALTH_SNAPSHOT } from '@/services/attendanceCore/blockedState';
import { publishedPolicy } from '@/services/attendanceCore/testing';
import type { AutomationUiState } from '@/services/autoTracking/seamlessTimeTracking';
import { derivePontajView, resolveMapHeight, resolveModeBadge, type ViewFacts } from './view';

/**
 * The pending times and the fix are placed relative to this moment, which is also handed to
 * resolveMapStatus, so every countdown comes out exact.
 */
const NOW = 1_000_000;
/**
 * The same object stands as the owner and as the published policy, so the two agree on whose hours
 * they are.
 */
const policy = publishedPolicy([{ from: Date.now() - 1000, to: Date.now() + 1000 }]);
const health = {
  decisionRuntime: 'native_core',
  servicesEnabled: true,
  providerHealthy: true,
  permissions: { foreground: true },
};
const idle = {
  isCheckedIn: false,
  isForgotten: false,
  activeSession: null,
  pendingCheckIn: null,
  pendingCheckOut: null,
};
const fix = { latitude: 44, longitude: 26, ageMs: 0, at: NOW, accuracyM: 8 };
const away = { ...fix, latitude: 45 };
/**
 * The cast lets the cases name just the parts of the automation state that matter to them.
 */
const automation = { trackingEnabled: false, scopeTruth: 'ready', health: {} } as AutomationUiState;

/**
 * The change is merged at the top level only. A case that gives a projection or health of its own
 * replaces the whole baseline object, so it has to spread the old one to keep the rest: a
 * projection of {} also loses trackingEnabled and the evaluated fix.
 */
const view = (change: Partial<ViewFacts>) =>
  derivePontajView({
    mode: 'full_auto',
    owner: policy,
    config: { privacyPolicy: policy },
    configState: 'ready',
    isStartUnread: false,
    health,
    projection: { trackingEnabled: true, liveGpsCandidateSiteName: 'Casa', lastEvaluatedFix: fix },
    automation,
    isConsentMissing: false,
    isRecovering: false,
    isHistoryReady: true,
    truth: idle,
    eligibility: { allowed: true, reason: 'allowed' as ViewFacts['eligibility']['reason'] },
    fix,
    candidates: [{ _id: 'casa', name: 'Casa', location: { lat: 44, lng: 26, radius: 100 } }],
    ...change,
  });

/**
 * Of the 45 seconds that he has to stay, 10 are over at NOW, which leaves the 35 seconds expected
 * below.
 */
const arriving = { pendingSince: NOW - 10_000, requiredDwellMs: 45_000 };
const leaving = (pendingCheckOut: object) => ({ truth: { ...idle, isCheckedIn: true, pendingCheckOut } });

// Two kinds of countdown meet here. A remainder of 90 s that was read 2 s ago shows 88 s, while
// one counted from pendingSince needs no such correction and stops at 0 when 70 of 60 seconds are
// over. The same pending exit in manual mode shows the plain running visit, because the view drops
// it where the core does not decide.
test.each<[Partial<ViewFacts>, string]>([
  [leaving({ remainingMs: 90_000 }), 'Confirmăm ieșirea: Se închide în 88s dacă rămâi afară'],
  [
    leaving({ pendingSince: NOW - 70_000, requiredOutsideDurationMs: 60_000 }),
    'Confirmăm ieșirea: Se închide în 0s dacă rămâi afară',
  ],
  [{ ...leaving({ remainingMs: 90_000 }), mode: 'manual' }, 'Ești pontat la lucru: Cronometrul merge'],
  [{ truth: { ...idle, isCheckedIn: true, isForgotten: true } }, 'Ești pontat la lucru: Plecare neclarificată'],
  [
    { truth: { ...idle, pendingCheckIn: arriving }, isRecovering: true },
    'Ai ajuns la locul de muncă: Te pontăm în 35s — rămâi în zonă',
  ],
  [
    { truth: { ...idle, pendingCheckIn: { siteName: 'Casa', evidenceConclusive: false } } },
    'Ai ajuns la Casa: Verificăm semnalul — gata imediat',
  ],
  [{ isRecovering: true }, 'O clipă…: Verificăm pontajul salvat pe telefon'],
  [{ health: { ...health, servicesEnabled: false } }, 'GPS oprit: Pornește locația din setări'],
  [{ health: { ...health, servicesEnabled: undefined } }, 'GPS în căutare: Așteptăm o poziție recentă'],
  [{ health: BLOCKED_HEALTH_SNAPSHOT }, 'GPS în căutare: Așteptăm o poziție recentă'],
  [{ health: { ...health, providerHealthy: false } }, 'GPS indisponibil: Așteptăm o poziție recentă'],
  [{ fix: away }, 'O clipă…: Identificăm locul de muncă pentru pontaj'],
  [{ health: { ...health, sitesInRangeCount: 1 } }, 'Ești la Casa: Verificăm semnalul pentru pontaj'],
  [
    {
      health: { ...health, sitesInRangeCount: 1 },
      projection: { liveGpsCandidateSiteName: 'Casa', lastEvaluatedFix: fix },
    },
    'Ești la Casa: null',
  ],
  [{ projection: { lastEvaluatedFix: fix } }, 'Ești la Casa: null'],
  [{}, 'Ești la Casa: Pontajul pornește singur'],
  [{ fix: away, projection: { trackingEnabled: true } }, 'Te pontăm când ajungi la lucru: Cel mai aproape: Casa'],
  [{ mode: 'manual' }, 'Ești la Casa: null'],
  [{ health: { ...health, reasonCodes: ['permission_background_missing'] } }, 'Ești la Casa: null'],
  [{ mode: 'manual', fix: away }, 'Nu ești în zona de lucru: Cel mai aproape: Casa'],
  [{ fix: away, projection: {} }, 'Nu ești în zona de lucru: Cel mai aproape: Casa'],
])('the line over the map for %j', (change, line) => {
  // The clock is given here and not to the view, so one view can be turned into many ticks of the
  // countdown.
  const { title, sublabel } = resolveMapStatus(view(change).status, { now: NOW, sinceReadMs: 2000 });
  expect(`${title}: ${sublabel}`).toBe(line);
});

// The limits are compared without rounding: 20 is still excellent and 20.4 is not, though both
// would round to 20. A negative accuracy counts as no reading yet.
test.each([
  [20, 'GPS excelent'],
  [20.4, 'GPS bun'],
  [50.1, 'GPS slab'],
  [-1, 'GPS în căutare'],
])('an accuracy of %d m is "%s"', (accuracyM, label) => {
  expect(view({ fix: { ...fix, accuracyM } }).gps.label).toBe(label);
});

/**
 * The projection is emptied too, so a tracking flag in it cannot make the map count as waiting by
 * itself.
 */
const paused = { eligibility: { allowed: false, reason: 'outside_authorized_window' as const }, projection: {} };

// With a window of 900 the usual height is 0.56 × 900 = 504. Waiting automatically takes all 900,
// and resting is cut to 420. In the loading row tracking is still on, yet resting is looked at
// first, hence 420 and not 900. A shift keeps its position and its card even in a pause.
test.each<[Partial<ViewFacts>, card: string | null, hasMap: boolean, height: number]>([
  [{}, null, true, 900],
  [{ mode: 'manual' }, 'ready', true, 504],
  [{ projection: { trackingEnabled: false } }, 'ready', true, 504],
  [{ health: { ...health, reasonCodes: ['no_worksites'] } }, 'ready', true, 504],
  [{ isHistoryReady: false, mode: 'manual' }, 'history', true, 504],
  [paused, null, false, 420],
  [{ config: {}, configState: 'loading' }, null, false, 420],
  [{ ...paused, truth: { ...idle, isCheckedIn: true } }, 'shift', true, 504],
])('%j has the card %s', (change, card, hasMap, height) => {
  const shown = view(change);
  expect([shown.card, shown.position !== null, resolveMapHeight(900, shown)]).toEqual([card, hasMap, height]);
});

// Both windows start from the least usual height of 380. At 640, 640 − 390 leaves 250; at 480 just
// 90 would be left, so the floor of 200 holds.
test('while a visit runs, the map gives way to the button that ends it', () => {
  const running = view({ truth: { ...idle, isCheckedIn: true } });
  expect([640, 480].map((height) => resolveMapHeight(height, running))).toEqual([250, 200]);
});

describe('what blocks automatic attendance', () => {
  // Gives the core both reason codes and a message of its own, so a case can tell whether the text
  // was chosen by the code or taken over from the core. The change comes last and may replace
  // either.
  const blocked = (reasonCodes: string[], change: Partial<ViewFacts> = {}) =>
    view({ health: { ...health, reasonCodes }, projection: { blockingReasonMessage: 'of the core' }, ...change })
      .automatic;

  test('is the most important reason, with its cure', () => {
    // Consent wins although it stands last and has spaces around it, so neither the order of the
    // codes nor their padding decides.
    expect(blocked(['vendor', 'provider_inactive', ' consent_missing '])).toMatchObject({
      noticeBody: expect.stringContaining('trebuie să-l accepți'),
      offersConsent: true,
      offersPermissions: false,
    });
    expect(blocked(['battery_optimization_risk'])).toMatchObject({
      offersPermissions: true,
      offersBattery: true,
      guideUrl: expect.stringMatching(/#battery-optimization$/),
    });
    // A code without a text of its own falls back to the core's message; the next code has one,
    // and the message is passed over.
    expect(blocked(['vendor']).noticeBody).toBe('of the core');
    expect(blocked(['trusted_time_unavailable']).noticeBody).toContain('ora exactă');
    // Without health, the reason comes from the automation state, and its code still outweighs the
    // message beside it.
    const withoutCore = { ...automation, blockingReasonCode: 'provider_inactive', blockingReasonMessage: 'inactive' };
    expect(blocked([], { health: null, automation: withoutCore }).noticeBody).toContain('Redeschide');
    expect(blocked(['consent_missing', 'restore_hold']).noticeBody).toContain('recuperarea');
  });

  test('is not the consent that he has just given, while the core has not heard of him', () => {
    const projection = { blockingReasonCode: 'worker_scope_missing' };
    // Keeps the first sentence of the notice and whether consent is offered, since the rest of the
    // wording does not matter here.
    const told = (change: Partial<ViewFacts>, ...more: string[]) => {
      const { noticeBody, offersConsent } = blocked(['consent_missing', ...more], { projection, ...change });
      return [noticeBody.split('.')[0], offersConsent];
    };
    // The core still reports consent_missing, but isConsentMissing is false, so the next reason is
    // told instead. Only when both agree is he asked to accept.
    expect(told({})).toEqual(['Se încarcă setările', false]);
    expect(told({}, 'permission_foreground_missing')).toEqual(['Lipsește accesul la locație', false]);
    expect(told({ isConsentMissing: true })).toEqual(['Ca să folosim Orvanta, trebuie să-l accepți', true]);
  });

  test('is not the lack of sites while they are still loading, and nothing in a manual mode', () => {
    // Three sites are already known on the phone while the scope loads, so the core's no_worksites
    // is not yet believed.
    const loading = {
      ...automation,
      scopeTruth: 'loading_with_local_scope',
      health: { ...automation.health, runtimeWorksitesCount: 3 },
    };
    expect(blocked(['no_worksites']).blockingReasonCode).toBe('no_worksites');
    expect(blocked(['no_worksites'], { automation: loading })).toMatchObject({
      blockingReasonCode: null,
      guideUrl: null,
    });
    expect(blocked(['no_worksites'], { mode: 'semi_auto' }).blockingReasonCode).toBeNull();
  });
});

test('only automatic attendance is promised for a consent, and only a core that watches stands by', () => {
  const noConsent = { isConsentMissing: true, projection: null };
  // The same missing consent gives two placeholders: full_auto may promise attendance by itself,
  // manual mode only the map.
  const kinds = ['full_auto', 'manual'].map((mode) => view({ ...noConsent, mode }).placeholderKind);
  expect(kinds).toEqual(['consent', 'consent_for_map']);
  const blind = { health: { ...health, reasonCodes: ['permission_background_missing'] } };
  // All three run in semi_auto, so only consent, projection and the background permission make the
  // difference.
  const cores = [{}, noConsent, blind].map((core) => view({ ...core, mode: 'semi_auto' }).isBackedUp);
  expect(cores).toEqual([true, false, false]);
});

test('a worker whose hours are still being read is told of no pause', () => {
  const unread = { ...paused, config: {} };
  // The config holds no policy in any of the three. Only the last one has finished reading both
  // the config and the start, so only there is the missing schedule a fact.
  const changes: Partial<ViewFacts>[] = [{ configState: 'loading' }, { isStartUnread: true }, {}];
  const told = changes.map((change) => view({ ...unread, ...change }).pause?.body);
  expect(told).toEqual([undefined, undefined, 'Firma nu a publicat programul.']);
});

test('a worker who has ended his duty is told how he begins again, until he has', () => {
  // The reason alone is not enough: a running visit clears hasFinished although the eligibility
  // still says duty_stopped.
  const eligibility = { allowed: false, reason: 'duty_stopped' } as const;
  expect(view({ eligibility }).hasFinished).toBe(true);
  expect(view({ eligibility, truth: { ...idle, isCheckedIn: true } }).hasFinished).toBe(false);
});

test('a mode without a badge of its own is spelt out', () => {
  // Manual mode gives null, which means no badge. An unlisted mode gets its name with spaces for
  // underscores, and its first four letters as id.
  expect(['manual', 'scheduled_auto'].map(resolveModeBadge)).toEqual([null, { label: 'scheduled auto', id: 'sche' }]);
});
