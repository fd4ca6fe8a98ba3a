/*
 * Turns a link into a typed request, or into null when it names no known scenario. The tables of
 * own names serve twice: they give QaScenarioRequest its optional fields and tell
 * parseAttendanceScenario which query values to copy, so a new parameter belongs in a table. A
 * parameter may be repeated in a link; the first value counts, except that readReleaseFlag also
 * reports whether any of them is on.
 */
import { type ParsedLink, parseLink } from '@/utils/parseLink';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';

const SCENARIO_IDS = [
  'attendance_manual_checkin',
  'attendance_manual_checkout',
  'attendance_conflict',
  'attendance_server_bootstrap',
  'attendance_foreign_projection',
  'repair_authority_convergence',
  'attendance_overflow_ranking',
  'attendance_support_surface',
  'attendance_migration_guard',
  'attendance_forensic_export',
] as const;

const SUPPORT_SURFACES = [
  'consent_missing',
  'consent_granted',
  'battery_prompt_reset',
  'battery_whitelisted',
  'scope_assignment_empty',
  'scope_loading_local_scope',
  'scope_missing_geometry',
  'warn_plus_ack_contract',
  'manager_confirmation',
] as const;

export type ScenarioId = (typeof SCENARIO_IDS)[number];
export type SupportSurface = (typeof SUPPORT_SURFACES)[number];

const OWN_TEXTS = {
  attendance_manual_checkin: ['siteId', 'siteName', 'runtimeCandidateKey', 'targetProjectId', 'targetProjectName'],
  attendance_conflict: ['serverProjectId', 'serverProjectName'],
  attendance_server_bootstrap: ['serverProjectId', 'serverProjectName'],
  attendance_foreign_projection: ['foreignWorkerId'],
} as const;

const OWN_NUMBERS = {
  attendance_conflict: ['serverCheckInTs'],
  attendance_server_bootstrap: ['serverCheckInTs'],
  attendance_forensic_export: ['sinceMs', 'limit'],
} as const;

/**
 * Collects the names of all rows into one union. It depends on the tables being "as const"; with
 * plain string arrays the union would widen to string.
 */
type NamesIn<Table> = Table[keyof Table] extends readonly (infer Name extends string)[] ? Name : never;

/** What a link asks for. A scenario leaves the values that are not its own absent. */
export interface QaScenarioRequest
  extends Partial<Record<NamesIn<typeof OWN_TEXTS>, string | null>>,
    Partial<Record<NamesIn<typeof OWN_NUMBERS>, number | null>> {
  scenarioId: ScenarioId;
  projectId: string | null;
  projectName: string | null;
  checkInTs: number | null;
  surface?: SupportSurface;
  rawUrl: string;
}

type Query = ParsedLink['query'];

/**
 * Gives undefined for a missing parameter, the value itself for a single one and the first of a
 * repeated one.
 */
const first = (query: Query, name: string) => [query[name]].flat()[0];
const textIn = (query: Query, name: string) => trimmedOrNull(first(query, name));

function numberIn(query: Query, name: string): number | null {
  const text = textIn(query, name);
  // Missing text is sent back before the conversion, because Number(null) is 0 and would pass for
  // a real value. Text such as "abc" becomes NaN, which is not finite.
  return text === null ? null : finiteOrNull(Number(text));
}

const isOn = (value: string | undefined) => ['1', 'true', 'yes', 'on'].includes(value?.trim().toLowerCase() ?? '');

/** Whether the link asks to act in a production build, too. */
export function readReleaseFlag(url: string): { isFirstOn: boolean; isAnyOn: boolean } {
  // For "qa_release=0&qa_release=1" isFirstOn is false and isAnyOn is true. Without the parameter
  // the list holds one undefined, and both are false.
  const values = [parseLink(url).query.qa_release].flat();
  return { isFirstOn: isOn(values[0]), isAnyOn: values.some(isOn) };
}

export const runIdIn = (url: string): string | null => textIn(parseLink(url).query, 'runId');

/** Null for a link that names no scenario, or a support state that does not exist. */
export function parseAttendanceScenario(url: string): QaScenarioRequest | null {
  const { query } = parseLink(url);
  // Searching the list, rather than casting the text, is what narrows it to a ScenarioId; a
  // missing parameter is null and equals no entry.
  const scenarioId = SCENARIO_IDS.find((id) => id === textIn(query, 'qa_scenario'));
  if (!scenarioId) return null;
  const surface = SUPPORT_SURFACES.find((name) => name === textIn(query, 'surface'));
  const isOfSurface = scenarioId === 'attendance_support_surface';
  if (isOfSurface && !surface) return null;

  const hasProject = scenarioId !== 'attendance_forensic_export';
  // The cast allows a lookup by any scenario. Those without a row get an empty list and so no
  // extra fields.
  const texts: readonly string[] = (OWN_TEXTS as Record<string, readonly string[]>)[scenarioId] ?? [];
  const numbers: readonly string[] = (OWN_NUMBERS as Record<string, readonly string[]>)[scenarioId] ?? [];
  // A scenario's own names are present even when the link omits them, then as null; names of other
  // scenarios are not keys at all. The surface is added only for the support scenario, since
  // spreading false adds nothing. rawUrl stays as it came, and persistResult redacts it before
  // storing.
  return {
    scenarioId,
    projectId: hasProject ? textIn(query, 'projectId') : null,
    projectName: hasProject ? textIn(query, 'projectName') : null,
    checkInTs: hasProject ? numberIn(query, 'checkInTs') : null,
    ...Object.fromEntries(texts.map((name) => [name, textIn(query, name)])),
    ...Object.fromEntries(numbers.map((name) => [name, numberIn(query, name)])),
    ...(isOfSurface && { surface }),
    rawUrl: url,
  };
}
