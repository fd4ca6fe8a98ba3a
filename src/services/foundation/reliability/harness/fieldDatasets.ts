/*
 * Prepares a comparison of two profiles from one set of field runs. Runs are grouped by their
 * trimmed profile name, the caller's function sums up each group, and both results are returned
 * with counts and metadata. The function is generic in the run and in the summary, so it reads
 * nothing of a run but its profile.
 */
import { isFiniteNumber } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

export interface FieldDataset<Run> {
  runs: Run[];
  runSetId?: string | null;
  collectedAt?: number | null;
}

export interface ProfileNames {
  baselineProfile?: string;
  candidateProfile?: string;
}

interface FieldMetadata {
  runSetId: string | null;
  collectedAt: number | null;
  generatedAt: number;
  baselineProfile: string;
  candidateProfile: string;
  runCount: number;
}

export interface FieldBenchmarkInput<Input> {
  generatedAt: number;
  runSetId: string | null;
  baselineProfile: string;
  candidateProfile: string;
  runCount: number;
  /**
   * Profiles outside the comparison are counted here too, but runs without a profile are not, so
   * the counts can add up to less than runCount: a, a, b and an unnamed run give 2 and 1 out of 4.
   */
  perProfileRunCount: Record<string, number>;
  benchmarkInput: { baseline: Input; candidate: Input; metadata: FieldMetadata };
}

/** Splits the measured runs by the profile that ran, and sums up each side. */
export function compareFieldRuns<Run extends { profile?: string | null }, Input>(
  dataset: FieldDataset<Run>,
  names: ProfileNames,
  sumUp: (runs: readonly Run[]) => Input,
): FieldBenchmarkInput<Input> {
  // It comes from a file that somebody has put together.
  const runs: unknown = dataset?.runs;
  // A dataset that is null or undefined ends here as well, with the same message instead of a
  // TypeError.
  if (!Array.isArray(runs)) throw new Error('Invalid dataset: expected `runs` array.');
  const profileOf = (run: Run) => String(run?.profile ?? '').trim();
  const baselineProfile = (names.baselineProfile || 'baseline').trim();
  const candidateProfile = (names.candidateProfile || 'candidate').trim();

  const perProfile = new Map<string, number>();
  for (const profile of runs.map(profileOf).filter(Boolean)) {
    perProfile.set(profile, (perProfile.get(profile) ?? 0) + 1);
  }
  const sideOf = (side: string, profile: string): Input => {
    const own = (runs as Run[]).filter((run) => profileOf(run) === profile);
    // Stops before sumUp could see an empty list. The baseline is built first, so its error is the
    // one reported when both sides are missing.
    if (own.length === 0) throw new Error(`Missing ${side} runs for profile "${profile}".`);
    return sumUp(own);
  };

  // Built once, so the outer result and the nested metadata carry the same time and names.
  const shared = {
    generatedAt: phoneTime.now(),
    runSetId: dataset.runSetId ? String(dataset.runSetId) : null,
    baselineProfile,
    candidateProfile,
    runCount: runs.length,
  };
  return {
    ...shared,
    perProfileRunCount: Object.fromEntries(perProfile),
    benchmarkInput: {
      baseline: sideOf('baseline', baselineProfile),
      candidate: sideOf('candidate', candidateProfile),
      metadata: { ...shared, collectedAt: isFiniteNumber(dataset.collectedAt) ? dataset.collectedAt : null },
    },
  };
}
