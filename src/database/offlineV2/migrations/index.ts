/*
 * Joins three lists of steps into one chain and cuts from it the steps that lie between two schema
 * versions. A forward plan keeps the order of the chain, and a rollback plan takes the same kind
 * of slice in reverse. Both only choose steps and run no SQL, and both answer an empty list when
 * the two versions are equal.
 */
import { OFFLINE_V2_SCHEMA_VERSION } from '../schema';
import { COMPANY_SCOPE_STEPS } from './companyScope';
import { FIRST_FORM_STEPS } from './firstForms';
import { LATER_STEPS } from './laterSteps';
import type { OfflineV2Migration } from './migration';

export type { OfflineV2Migration } from './migration';

/**
 * A new file runs them all: the first step brings the whole schema, so every later one must also run over the finished
 * schema without effect. A file that stopped part-way resumes at the step that failed.
 */
export const OFFLINE_V2_MIGRATIONS: readonly OfflineV2Migration[] = [
  ...FIRST_FORM_STEPS,
  ...COMPANY_SCOPE_STEPS,
  ...LATER_STEPS,
];

/**
 * The start is left out and the target is included: 19 to 20 gives step 20 alone. Filtering keeps
 * the order of the chain, so the chain itself must stand in ascending order.
 */
export function getMigrationPlan(current: number, target = OFFLINE_V2_SCHEMA_VERSION): OfflineV2Migration[] {
  if (current < 0) throw new Error(`Invalid schema version: ${current}`);
  if (target < current) {
    throw new Error(`Use getRollbackPlan for reverse migration (current=${current}, target=${target})`);
  }
  return OFFLINE_V2_MIGRATIONS.filter((step) => step.toVersion > current && step.toVersion <= target);
}

/**
 * Kept from newest to oldest, because the rollback takes the first match for its message: 31 to 0
 * crosses all of them and must name 31.
 */
const FORWARD_ONLY: ReadonlyArray<[version: number, loss: string]> = [
  [31, 'retired raw evidence cannot be resurrected by downgrade'],
  [30, 'exact human resolutions cannot be downgraded'],
  [29, 'selected recovery epochs cannot be downgraded'],
  [28, 'recovery progress cannot be downgraded'],
  [27, 'durable recovery export cannot be downgraded'],
  [26, 'interrupted visits cannot be downgraded'],
];

export function getRollbackPlan(current: number, target: number): OfflineV2Migration[] {
  if (current < 0 || target < 0) throw new Error(`Invalid schema version pair (${current} -> ${target})`);
  if (target > current) {
    throw new Error(`Rollback target must be <= current (current=${current}, target=${target})`);
  }
  // A barrier is crossed only from its version or above to below it: 26 to 25 is refused, 25 to 20
  // passes.
  const barrier = FORWARD_ONLY.find(([version]) => current >= version && target < version);
  if (barrier) throw new Error(`Use a compatible APK with schema ${barrier[0]} or newer; ${barrier[1]}.`);
  return OFFLINE_V2_MIGRATIONS.filter((step) => step.toVersion > target && step.toVersion <= current).reverse();
}

export function assertMigrationChainIsContinuous(
  target = OFFLINE_V2_SCHEMA_VERSION,
  migrations: readonly OfflineV2Migration[] = OFFLINE_V2_MIGRATIONS,
): void {
  const versions = migrations.map((step) => step.toVersion).sort((one, other) => one - other);
  // Without step 17, index 16 holds 18 and the gap is reported at 17. A repeated version also
  // breaks the count.
  const gap = versions.findIndex((version, index) => version !== index + 1);
  if (gap >= 0) throw new Error(`Migration chain gap detected at version ${gap + 1}`);
  if (target !== versions.length) {
    throw new Error(`Schema version mismatch. target=${target}, lastMigration=${versions.length}`);
  }
}
