import { keyValue } from '#platform/keyValue';
import { isRecord } from '@/utils/plainData';
import type { StartupIntegrityIssue } from './findings';

const LAST_SCAN_KEY = '@startup_integrity_last_scan_v1';

const STAGES = [
  'restore_active',
  'absorb_checkout',
  'restore_native_projection',
  'rearm_exit_surveillance',
  'observe_checkout_window',
  'finalize',
] as const;

const STALL_CLASSES = [
  'native_projection_re_adoption_failed',
  'offlinev2_open_without_native_owner',
  'checkout_outbox_unabsorbed',
  'checkout_outbox_missing',
  'recovered_active_without_exit_monitor',
  // No pass sets these any more; earlier results hold them.
  'outside_seen_without_pending_exit',
  'local_close_missing_after_checkout',
] as const;

export type ConvergenceStage = (typeof STAGES)[number];
export type StallClass = (typeof STALL_CLASSES)[number];

export interface StartupIntegrityScanResult {
  /** When the pass started. */
  scannedAt: number;
  durationMs: number;
  activeSessionDetected: boolean;
  issues: StartupIntegrityIssue[];
  repaired: boolean;
  /** Where the pass came to a halt; "finalize" for one that came to its end. */
  convergenceStage: ConvergenceStage;
  /** Why the pass could not bring the records together. */
  stallClass: StallClass | null;
}

export async function storeScanResult(result: StartupIntegrityScanResult): Promise<void> {
  await keyValue.setItem(LAST_SCAN_KEY, JSON.stringify(result));
}

/** Null for whatever cannot be read as a result. */
export async function readLastScanResult(): Promise<StartupIntegrityScanResult | null> {
  try {
    return toScanResult(JSON.parse((await keyValue.getItem(LAST_SCAN_KEY)) ?? 'null'));
  } catch {
    return null;
  }
}

function toScanResult(stored: unknown): StartupIntegrityScanResult | null {
  if (!isRecord(stored)) return null;
  const { scannedAt, durationMs, activeSessionDetected, issues, repaired, convergenceStage, stallClass } = stored;
  if (typeof scannedAt !== 'number' || typeof durationMs !== 'number') return null;
  if (typeof activeSessionDetected !== 'boolean' || typeof repaired !== 'boolean' || !Array.isArray(issues))
    return null;
  return {
    scannedAt,
    durationMs,
    activeSessionDetected,
    issues,
    repaired,
    convergenceStage: STAGES.find((stage) => stage === convergenceStage) ?? 'finalize',
    stallClass: STALL_CLASSES.find((known) => known === stallClass) ?? null,
  };
}
