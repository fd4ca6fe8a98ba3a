/*
 * Condenses the tracking diagnostics read for the phone's holder into a fixed set of members for
 * the bundle. Published values supply most of it; the live state adds eligibility and the count of
 * projects without geometry. Each value is checked for its type, so a malformed one falls back to
 * null, zero, false or an empty list.
 */
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord, type PlainRecord, textOrNull } from '@/utils/plainData';
import { getTrackingRunbookUrlsForCodes } from '@/utils/trackingHealthHelp';
import { classifyTrackingHealthTriage } from '@/utils/trackingHealthTriage';
import type { PhoneHolder } from '../truth/phoneHolder';
import { readTrackingDiagnostics } from '../truth/trackingHealth';

/**
 * Null means "no list" and lets the caller try another name, while an empty list is an answer. So
 * reasonCodes of [] wins over a filled trackingHealthReasons, and ['a', 5] becomes ['a'].
 */
const textsOf = (value: unknown): string[] | null =>
  Array.isArray(value) ? value.filter((text) => typeof text === 'string') : null;

/** The published health, with what only the live one knows: whether this phone counts for the reliability goal. */
export function summarizeTrackingHealth(published: PlainRecord, live: unknown) {
  const reasonCodes = textsOf(published.reasonCodes) ?? textsOf(published.trackingHealthReasons) ?? [];
  // The live state may be missing or of another shape; an empty record then stands in, and
  // eligibility is reported as null, which is not the same as false.
  const { sloEligibility, projectsMissingGeometryCount } = isRecord(live) ? live : {};
  const eligibility = isRecord(sloEligibility) ? sloEligibility : {};
  // A count of 0 can also mean that nothing usable was published.
  const count = (field: string) => finiteOrNull(published[field]) ?? 0;
  return {
    effectiveState: textOrNull(published.effectiveState) ?? textOrNull(published.trackingHealthEffectiveState),
    reasonCodes,
    runbookUrls: getTrackingRunbookUrlsForCodes(reasonCodes),
    triage: classifyTrackingHealthTriage(reasonCodes),
    worksitesLoaded: finiteOrNull(published.worksitesLoaded) ?? count('sitesCount'),
    scopeTruth: textOrNull(published.scopeTruth),
    scopeSource: textOrNull(published.scopeSource),
    scopeMismatch: published.scopeMismatch === true,
    runtimeWorksitesCount: count('runtimeWorksitesCount'),
    localGeofencedScopeCount: count('localGeofencedScopeCount'),
    nativeSiteCacheCount: count('nativeSiteCacheCount'),
    nativeArmedGeofenceCount: count('nativeArmedGeofenceCount'),
    confirmedEmptySource: textOrNull(published.confirmedEmptySource),
    projectsMissingGeometryCount: finiteOrNull(projectsMissingGeometryCount) ?? 0,
    sloEligibility: {
      isEligible: typeof eligibility.isEligible === 'boolean' ? eligibility.isEligible : null,
      exclusionClass: textOrNull(eligibility.exclusionClass),
      exclusionReasonCodes: textsOf(eligibility.exclusionReasonCodes) ?? [],
    },
    refreshedAt: finiteOrNull(published.refreshedAt) ?? finiteOrNull(published.trackingHealthRefreshedAt),
  };
}

export async function collectTrackingHealth(holder: PhoneHolder) {
  const live = attempt(() => seamlessTracking.getTrackingHealthStateV2());
  // Spreading null or undefined gives an empty record, so the summary is built even without
  // published diagnostics.
  return summarizeTrackingHealth({ ...(await readTrackingDiagnostics(holder)) }, live);
}
