/*
 * Checks what the phone stores and what the server's audit says about the signed-in worker, and
 * reports the outcome in Romanian. The test methods form a verdict, and judge turns it into a
 * timed result, with thrown errors becoming failed results. Those that need the audit get it from
 * privacyAuditService, so checks run close together share its cached answer. The scenario list
 * wraps the same methods in a guard that replaces their details, while runScenario, runCategory
 * and runFullSuite return fixed answers without running a check.
 */
import { keyValue } from '#platform/keyValue';
import { ACTIVE_SESSION_STORAGE_KEY } from '@/services/attendanceCore/activeSessionPointer';
import { isSameOwner, useAuthStore } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { toRomanianDate, toRomanianDateTime } from './auditReport';
import { type PrivacyAudit, privacyAuditService } from './privacyAuditService';

export interface ScenarioResult {
  scenarioId: string;
  passed: boolean;
  duration: number;
  details: string;
  /**
   * What the check looked at, in order; lines written before a failure are kept.
   */
  logs: string[];
  warnings: string[];
  errors: string[];
}

export interface PrivacyScenario {
  id: string;
  name: string;
  description: string;
  category: 'privacy' | 'security' | 'compliance';
  severity: 'critical' | 'warning';
  execute(): Promise<ScenarioResult>;
}

export interface SuiteResult {
  name: string;
  scenarios: PrivacyScenario[];
  results: ScenarioResult[];
  startedAt: number;
  /**
   * Left out while a suite is unfinished; the report then prints a duration of 0ms.
   */
  completedAt?: number;
}

/**
 * What a check has to decide itself. Warnings and errors may be omitted, and judge fills in empty
 * lists.
 */
type Verdict = Pick<ScenarioResult, 'passed' | 'details'> & Partial<Pick<ScenarioResult, 'errors' | 'warnings'>>;

const DISABLED = 'Testing disabled in production';
const ONLY_IN_DEVELOPMENT = 'Testing scenarios are only available in development builds';
const CONSENT_KEY = '@tracking_consent';
/**
 * The keys searched for a password and named in the logs. The search for the session token goes
 * beyond them, over the whole storage.
 */
const SCANNED_KEYS = [
  '@auth_store',
  ACTIVE_SESSION_STORAGE_KEY,
  CONSENT_KEY,
  '@worker_session',
  '@offline_sync_queue',
  '@state_recovery',
];
/**
 * Inclusive, and shared by location points and activity samples: 100 per session pass, 101 do not.
 */
const MOST_PER_SESSION = 100;
const DAY_MS = 86_400_000;
const NOTHING_TO_CHECK: Verdict = { passed: true, details: 'Nu există date de verificat' };

/**
 * Zero sessions give 0, which avoids a division by zero and keeps the printed ratio a plain
 * number.
 */
const perSession = (count: number, sessions: number) => (sessions > 0 ? count / sessions : 0);

/**
 * Gives null for a thrown value that is no Error and for an empty message, so that callers can put
 * their own wording in place.
 */
const messageOf = (error: unknown) => (error instanceof Error && error.message) || null;

/** What the phone and the server hold of the signed-in worker, put to six questions. Phones only offer the list. */
export class TestingService {
  private scenarios: PrivacyScenario[] = [];
  private workerId: string | null = null;

  constructor() {
    this.initializeScenarios();
  }

  async executeWithDevGuard(test: () => Promise<ScenarioResult>): Promise<ScenarioResult> {
    // The check does run. Its verdict, logs, warnings and errors are kept, and just the details
    // text is replaced.
    return { ...(await test()), details: DISABLED };
  }

  initializeScenarios(): void {
    // Returns a function, so nothing runs while the list is built. The arrow functions keep this
    // bound, which lets a caller take execute off its scenario and call it alone.
    const guarded = (test: () => Promise<ScenarioResult>) => () => this.executeWithDevGuard(test);
    this.scenarios = [
      {
        id: 'geofence-compliance',
        name: 'Conformitate Geofence',
        description: 'Verifică că toate datele GPS sunt în zonele de lucru',
        category: 'privacy',
        severity: 'critical',
        execute: guarded(() => this.testGeofenceCompliance()),
      },
      {
        id: 'data-encryption',
        name: 'Criptare Date Locale',
        description: 'Verifică că datele sensibile sunt stocate securizat',
        category: 'security',
        severity: 'critical',
        execute: guarded(() => this.testDataEncryption()),
      },
      {
        id: 'data-minimization',
        name: 'Minimizare Date',
        description: 'Verifică că nu se colectează date inutile',
        category: 'privacy',
        severity: 'warning',
        execute: guarded(() => this.testDataMinimization()),
      },
      {
        id: 'retention-policy',
        name: 'Politica de Retenție',
        description: 'Verifică că datele vechi sunt șterse conform politicii',
        category: 'privacy',
        severity: 'warning',
        execute: guarded(() => this.testRetentionPolicy()),
      },
      {
        id: 'consent-tracking',
        name: 'Consimțământ Urmărire',
        description: 'Verifică că utilizatorul a acordat consimțământ',
        category: 'compliance',
        severity: 'critical',
        execute: guarded(() => this.testConsentTracking()),
      },
      {
        id: 'work-hours-only',
        name: 'Doar Ore de Lucru',
        description: 'Verifică că datele sunt colectate doar în timpul pontajului',
        category: 'privacy',
        severity: 'critical',
        execute: guarded(() => this.testWorkHoursOnly()),
      },
    ];
  }

  async getWorkerId(): Promise<string | null> {
    // Read anew at each call, so a check started after a change of worker asks about the new one.
    this.workerId = readSignedInWorker()?.workerId ?? null;
    return this.workerId;
  }

  testGeofenceCompliance(): Promise<ScenarioResult> {
    return this.judge('geofence-compliance', async (logs) => {
      const workerId = await this.getWorkerId();
      // Having no worker is a failure here, whereas the checks that go through judgeAudit pass
      // with nothing to check.
      if (!workerId) {
        const details = 'Nu s-a putut obține ID-ul muncitorului';
        return { passed: false, details, errors: ['WorkerId not found'] };
      }
      const { summary } = await this.requireAudit(workerId);
      const { totalDataPoints, dataPointsInsideBoundary, dataPointsOutsideBoundary: outside } = summary;
      logs.push(
        `Total puncte de date: ${totalDataPoints}`,
        `În zona de lucru: ${dataPointsInsideBoundary}`,
        `În afara zonei: ${outside}`,
      );
      // The verdict is the server's own flag; the phone does not recompute it from the counts. The
      // warning depends on the outside count alone.
      return {
        passed: summary.privacyCompliant,
        details: summary.privacyCompliant
          ? `Toate cele ${totalDataPoints} puncte sunt în zonele de lucru configurate`
          : `${outside} din ${totalDataPoints} puncte sunt în afara zonelor de lucru`,
        warnings: outside > 0 ? [`${outside} puncte în afara geofence-ului`] : [],
      };
    });
  }

  testDataEncryption(): Promise<ScenarioResult> {
    const scan = async (logs: string[]): Promise<Verdict> => {
      const { sessionToken } = useAuthStore.getState();
      let isFound = false;
      // Goes on after a find, so the logs name each listed key that held text; missing or empty
      // ones are skipped without a line.
      for (const key of SCANNED_KEYS) {
        const value = await keyValue.getItem(key);
        if (!value) continue;
        logs.push(`Verificat: ${key}`);
        isFound ||= value.includes('password') && !value.includes('passwordHash');
      }
      // Whoever finds the token is the worker, wherever it lies.
      for (const key of sessionToken ? await keyValue.getAllKeys() : []) {
        // Without a token the loop has no keys, which is why the token can be asserted here. Once
        // something has been found, the short-circuiting assignment spares the remaining reads.
        isFound ||= !!(await keyValue.getItem(key))?.includes(sessionToken!);
      }
      if (!isFound) return { passed: true, details: 'Datele sensibile sunt protejate corespunzător' };
      const details = 'Date sensibile găsite în format plaintext';
      return { passed: false, details, errors: ['Plaintext sensitive data found'] };
    };
    // Has its own failure wording, because this check depends on the phone's storage and not on
    // the audit.
    return this.judge('data-encryption', scan, (message) => ({
      passed: false,
      details: `Eroare acces storage: ${message ?? 'Unknown error'}`,
      errors: [message ?? 'Storage access failure'],
    }));
  }

  testDataMinimization(): Promise<ScenarioResult> {
    return this.judgeAudit('data-minimization', ({ dataInventory }, logs) => {
      const { workSessions, locationHistory, activitySamples } = dataInventory;
      logs.push(
        `Sesiuni lucru: ${workSessions}`,
        `Puncte GPS: ${locationHistory}`,
        `Mostre activitate: ${activitySamples}`,
      );
      // With 101 points in one session this is 101 and fails; 250 points in five sessions give 50
      // and pass.
      const ratio = perSession(locationHistory, workSessions);
      if (ratio <= MOST_PER_SESSION) {
        return { passed: true, details: 'Colectarea datelor este proporțională cu utilizarea' };
      }
      return {
        passed: false,
        details: `Rata de colectare prea mare: ${ratio.toFixed(1)} puncte per sesiune`,
        warnings: [`Rata de colectare ridicată: ${ratio.toFixed(1)} puncte/sesiune`],
      };
    });
  }

  testRetentionPolicy(): Promise<ScenarioResult> {
    return this.judgeAudit('retention-policy', ({ summary, privacySettings }, logs) => {
      const { dataRetentionDays: limit } = privacySettings;
      // Counts whole days, rounded down: data 90.9 days old has an age of 90 and is still within a
      // limit of 90, while 91 is over it. A missing oldest moment gives null, which passes.
      const age = summary.oldestData ? Math.floor((phoneTime.now() - summary.oldestData) / DAY_MS) : null;
      logs.push(`Politica de retenție: ${limit} zile`);
      // Compared with null and not by truthiness, because an age of 0 days, for data from today,
      // is worth a line too.
      if (age !== null) logs.push(`Cele mai vechi date: ${age} zile`);
      if (age === null || age <= limit) {
        return { passed: true, details: `Toate datele sunt în limita de ${limit} zile` };
      }
      const details = `Date de ${age} zile găsite (limită: ${limit} zile)`;
      return { passed: false, details, errors: ['Data retention exceeded'] };
    });
  }

  testConsentTracking(): Promise<ScenarioResult> {
    return this.judge('consent-tracking', async (logs) => {
      const text = await keyValue.getItem(CONSENT_KEY);
      const workerId = await this.getWorkerId();
      // Three outcomes must stay apart: null where nothing is stored, undefined where the text
      // cannot be parsed, and otherwise the parsed value, which may still turn out to be no
      // record.
      const consent = text ? parse(text) : null;
      if (consent === undefined) {
        logs.push('Consimțământ stocat: Da', 'Eroare: date de consimțământ corupte');
        return { passed: false, details: 'Date de consimțământ corupte în storage', errors: ['JSON parse error'] };
      }
      // The last worker's choice says nothing of this one's.
      const isOwn = isRecord(consent) && (!workerId || isSameOwner(consent.owner, readSignedInWorker()));
      // A colleague's consent is logged as 'Nu', just like none at all. With nobody signed in
      // there is no owner to compare, so a stored record is accepted as it is.
      logs.push(`Consimțământ stocat: ${isOwn ? 'Da' : 'Nu'}`);
      if (!isOwn) {
        // The audit is needed only when consent is missing. If it cannot be had, requireAudit
        // throws and the check fails instead of reporting that no data exists.
        const hasData = !!workerId && (await this.requireAudit(workerId)).summary.totalDataPoints > 0;
        if (!hasData) return { passed: true, details: 'Nu există date colectate fără consimțământ' };
        const details = 'Date colectate fără consimțământ explicit înregistrat';
        return { passed: false, details, errors: ['No consent record found'] };
      }
      // A missing or unreadable timestamp falls back to 0 and prints as the start of the epoch,
      // not as an invalid date.
      logs.push(`Data consimțământ: ${toRomanianDate(Number(consent.timestamp) || 0)}`);
      // Nothing but the boolean true counts as consent; a text 'true' or a 1 is treated as a
      // refusal.
      const passed = consent.accepted === true;
      return {
        passed,
        details: passed
          ? 'Consimțământ acordat și înregistrat'
          : 'Consimțământ refuzat - urmărirea ar trebui dezactivată',
      };
    });
  }

  testWorkHoursOnly(): Promise<ScenarioResult> {
    return this.judgeAudit('work-hours-only', ({ dataInventory }, logs) => {
      const { workSessions, activitySamples } = dataInventory;
      // Looks at activity samples, while the minimization check above applies the same limit to
      // location points.
      const ratio = perSession(activitySamples, workSessions);
      logs.push(
        `Sesiuni de lucru: ${workSessions}`,
        `Mostre activitate: ${activitySamples}`,
        `Raport: ${ratio.toFixed(1)} mostre/sesiune`,
      );
      const passed = ratio <= MOST_PER_SESSION;
      return {
        passed,
        details:
          workSessions > 0
            ? `Datele sunt asociate cu ${workSessions} sesiuni de lucru`
            : 'Nu există date de activitate în afara orelor de lucru',
        warnings: passed ? [] : [`Rata de activitate suspectă: ${ratio.toFixed(1)} mostre/sesiune`],
        errors: passed ? [] : ['Activity ratio exceeds threshold'],
      };
    });
  }

  getAllScenarios(): PrivacyScenario[] {
    // Hands out the list itself and no copy, so a caller that changes it changes what later
    // callers see.
    return this.scenarios;
  }

  async runScenario(scenarioId: string): Promise<ScenarioResult> {
    // The id is not looked up; a known and an unknown one get the same failed answer, which just
    // repeats the id.
    const errors = [ONLY_IN_DEVELOPMENT];
    return { scenarioId, passed: false, duration: 0, details: DISABLED, logs: [], warnings: [], errors };
  }

  async runCategory(_category: PrivacyScenario['category']): Promise<ScenarioResult[]> {
    return [];
  }

  async runFullSuite(): Promise<SuiteResult> {
    // Read once for both ends, so the report of this empty suite shows a duration of exactly 0ms.
    const now = phoneTime.now();
    return { name: 'Privacy Compliance Suite', scenarios: [], results: [], startedAt: now, completedAt: now };
  }

  generateReport({ scenarios, results, startedAt, completedAt }: SuiteResult): string {
    const passed = results.filter((result) => result.passed).length;
    // Rounded to a whole percent, so 2 of 3 print as 67%. An empty suite gives 0 instead of
    // dividing by zero.
    const percent = results.length === 0 ? 0 : Math.round((passed / results.length) * 100);
    // Falls back to the bare id when the suite does not carry the scenario, so a result is still
    // listed.
    const nameOf = (scenarioId: string) => scenarios.find(({ id }) => id === scenarioId)?.name ?? scenarioId;
    // The blank entry at the head of each result separates it from the one before. Warnings and
    // errors get a line only where there are some.
    return [
      'RAPORT TESTE CONFIDENȚIALITATE',
      '='.repeat(30),
      `Data: ${toRomanianDateTime(startedAt)}`,
      `Durată: ${completedAt ? completedAt - startedAt : 0}ms`,
      '',
      `REZULTAT: ${passed}/${results.length} teste trecute (${percent}%)`,
      '',
      'DETALII:',
      ...results.flatMap((result) => [
        '',
        `${result.passed ? '✓' : '✗'} ${nameOf(result.scenarioId)}`,
        `  ${result.details}`,
        ...(result.warnings.length > 0 ? [`  Avertismente: ${result.warnings.join(', ')}`] : []),
        ...(result.errors.length > 0 ? [`  Erori: ${result.errors.join(', ')}`] : []),
      ]),
    ]
      .join('\n')
      .trim();
  }

  destroy(): void {
    this.workerId = null;
  }

  reset(): void {
    this.destroy();
    // Builds a new list; one obtained earlier from getAllScenarios is left as it was, though its
    // checks still run on this service.
    this.initializeScenarios();
  }

  private async requireAudit(workerId: string): Promise<PrivacyAudit> {
    const audit = await privacyAuditService.runPrivacyAudit(workerId);
    // The audit service answers null for a failed call as well as for a lost session; throwing
    // here lets judge turn both into a failed result.
    if (!audit) throw new Error('Privacy audit unavailable');
    return audit;
  }

  /**
   * The test itself is synchronous, but it runs inside an async function, so an error thrown in it
   * still reaches judge as a rejection.
   */
  private judgeAudit(scenarioId: string, test: (audit: PrivacyAudit, logs: string[]) => Verdict) {
    return this.judge(scenarioId, async (logs) => {
      const workerId = await this.getWorkerId();
      // The worker is checked before the audit is requested, so with nobody signed in the result
      // passes with empty logs and no query.
      return workerId ? test(await this.requireAudit(workerId), logs) : NOTHING_TO_CHECK;
    });
  }

  /** What cannot be looked at has not passed. */
  private async judge(
    scenarioId: string,
    test: (logs: string[]) => Promise<Verdict>,
    whenFailed: (message: string | null) => Verdict = (message) => ({
      passed: false,
      details: `Eroare: ${message ?? 'Unknown error'}`,
      errors: [message ?? 'Test failed'],
    }),
  ): Promise<ScenarioResult> {
    const startedAt = phoneTime.now();
    // Created outside the test, so that lines pushed before an error survive into the failed
    // result.
    const logs: string[] = [];
    // Catches rejections only, so a test passed in must be async; a synchronous throw would escape
    // from judge as a rejection of its own.
    const verdict = await test(logs).catch((error: unknown) => whenFailed(messageOf(error)));
    // The defaults make fresh lists for each result, so results built from the shared
    // NOTHING_TO_CHECK do not share arrays.
    const { passed, details, warnings = [], errors = [] } = verdict;
    return { scenarioId, passed, duration: phoneTime.now() - startedAt, details, logs, warnings, errors };
  }
}

/** Undefined where the text is no JSON. */
function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Null would not do as the sign of failure, because the valid JSON text 'null' parses to it.
    return undefined;
  }
}

export const testingService = new TestingService();
