import type { RestoreActivationReceipt, RestoreProgress } from '../types';

/** How far a run has come. It ends with "review", "ready" or "complete". */
export type RestoreForegroundStage =
  | { stage: 'preparing' | 'checking' | 'review'; progress: RestoreProgress }
  | { stage: 'ready'; candidateHash: string }
  | { stage: 'transferring' | 'activating' }
  | { stage: 'complete'; receipt: RestoreActivationReceipt };

/** The stages that may put records aside, with their last phase. */
const LAST_PHASES = {
  receipts: 'checked',
  links: 'checked',
  nativeIdentities: 'checked',
  nativeMaterialization: 'materialized',
  candidateReceipts: 'checked',
  finalValidation: 'checked',
} as const;

/**
 * Until a stage is through, its count also holds records that only wait for others: a visit is put aside until the batch
 * that brings its operations.
 */
export function isReviewRequired(progress: RestoreProgress): boolean {
  return (Object.keys(LAST_PHASES) as (keyof typeof LAST_PHASES)[]).some((name) => {
    const stage = progress[name];
    return stage !== undefined && stage.phase === LAST_PHASES[name] && stage.review > 0;
  });
}
