import type { SignIn } from '@/store/signedIn';
import { Listeners } from '@/utils/listeners';
import { isRecord, type PlainRecord } from '@/utils/plainData';

/**
 * The sections of the answer, in the order in which they are filled in, with the revision that covers each.
 * Today's entry and the recent entries share one.
 */
const REVISION_OF_SECTION = {
  dashboardStats: 'statsRev',
  todayEntry: 'todayEntryRev',
  recentEntries: 'todayEntryRev',
  projects: 'assignmentRev',
  schedule: 'scheduleRev',
  tasks: 'taskRev',
  config: 'configRev',
  consent: 'consentRev',
  payroll: 'payrollRev',
} as const;

export type BootstrapSection = keyof typeof REVISION_OF_SECTION;
export type SectionRevisions = Partial<Record<(typeof REVISION_OF_SECTION)[BootstrapSection], string>>;

/** What the session bootstrap query answers: each section whole, or marked as unchanged with its revision. */
export type MobileSessionBootstrapV2 = { [Section in BootstrapSection]?: unknown } & {
  /** "ok", or why there are no sections. */
  status: string;
  sectionRevisions?: SectionRevisions | null;
  [field: string]: unknown;
};

interface RememberedScope {
  revisions: SectionRevisions;
  response: MobileSessionBootstrapV2;
}

/** The least that callers ask for, so that all of them share one scope. */
export const MOBILE_BOOTSTRAP_PROJECT_LIMIT = 100;
export const MOBILE_BOOTSTRAP_RECENT_LIMIT = 50;

const MAX_SCOPES = 8;

const scopes = new Map<string, RememberedScope>();
const listeners = new Listeners();
let revision = 0;

function notify(): void {
  revision += 1;
  listeners.tell();
}

/** Another sign-in or size of answer has nothing in common with this one. */
export function bootstrapCacheKey(
  { companyId, workerId, sessionGeneration }: SignIn,
  projectLimit: number,
  recentLimit: number,
): string {
  return JSON.stringify([workerId, companyId, sessionGeneration, projectLimit, recentLimit]);
}

/** To be sent with the next request, so that the server leaves out what the phone already has. */
export function getBootstrapKnownRevisions(key: string): SectionRevisions | undefined {
  return scopes.get(key)?.revisions;
}

/** Once those who follow the picture of the day have one: from then on the server only names what has not changed. */
export function bootstrapRemembered(): Promise<void> {
  if (scopes.size > 0 || listeners.isEmpty) return Promise.resolve();
  return new Promise((remembered) => {
    const stop = listeners.add(() => {
      stop();
      remembered();
    });
  });
}

export function getCachedBootstrapResponse(key: string): MobileSessionBootstrapV2 | undefined {
  return scopes.get(key)?.response;
}

const isLeftOut = (section: unknown): section is PlainRecord => isRecord(section) && section.unchanged === true;

/** False for an answer whose unchanged sections could not be filled in. */
export function hasWholeSections(answer: MobileSessionBootstrapV2): boolean {
  return !Object.keys(REVISION_OF_SECTION).some((section) => isLeftOut(answer[section]));
}

/** Fills in the unchanged sections; throws when what the phone remembers cannot stand for one of them. */
export function resolveBootstrapSections<Answer extends MobileSessionBootstrapV2>(key: string, answer: Answer): Answer {
  if (answer.status !== 'ok') return answer;
  const remembered = scopes.get(key);
  const resolved: MobileSessionBootstrapV2 = { ...answer };
  for (const section of Object.keys(REVISION_OF_SECTION) as BootstrapSection[]) {
    const marker = answer[section];
    if (!isLeftOut(marker)) continue;
    const known = remembered?.response[section];
    if (known === undefined) throw new Error(`bootstrap_missing_unchanged_${section}`);
    const knownRevision = remembered?.revisions[REVISION_OF_SECTION[section]];
    if (marker.revision && knownRevision !== undefined && marker.revision !== knownRevision) {
      throw new Error(`bootstrap_stale_unchanged_${section}`);
    }
    resolved[section] = known;
  }
  return resolved as Answer;
}

/** Throws like `resolveBootstrapSections`, and then remembers nothing. */
export function rememberBootstrapSections(key: string, answer: MobileSessionBootstrapV2): void {
  if (answer.status !== 'ok' || !isRecord(answer.sectionRevisions)) return;
  const received: PlainRecord = answer.sectionRevisions;
  const filled = Object.entries(received).filter(([, value]) => typeof value === 'string' && value !== '');
  if (filled.length === 0) return;

  const response = resolveBootstrapSections(key, answer);
  const revisions: SectionRevisions = Object.fromEntries(filled);
  const known = scopes.get(key)?.revisions;
  const isUnchanged = known !== undefined && JSON.stringify(known) === JSON.stringify(revisions);
  scopes.set(key, { revisions: isUnchanged ? known : revisions, response });
  if (scopes.size > MAX_SCOPES) scopes.delete(scopes.keys().next().value!);
  if (!isUnchanged) notify();
}

/** Forgets one scope, or all, so that the next request brings every section whole. */
export function clearBootstrapCache(key?: string): void {
  const hadAny = key === undefined ? scopes.size > 0 : scopes.delete(key);
  if (key === undefined) scopes.clear();
  if (hadAny) notify();
}

export const subscribeBootstrapCache = listeners.add;

/** Grows whenever the remembered revisions change. */
export function bootstrapCacheRevision(): number {
  return revision;
}
