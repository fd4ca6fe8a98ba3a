/*
 * Turns loose counts about attendance records into two views: one status line, and a scene with
 * capped numbers. Both pass their counts through the same helper, so missing or negative values
 * behave alike in each. The status line picks a single kind by fixed priority: attention, then
 * offline, then sending, then all synced. The scene does not work out that kind; its caller hands
 * it in, and it decides whether waiting records count as sheltered or as on their way.
 */
import { lenientNumber } from '@/utils/plainData';

export interface SyncSafety {
  kind: 'needs_review' | 'offline_safe' | 'sending' | 'all_synced';
  tone: 'amber' | 'ink' | 'green';
  ion: 'alert-circle' | 'cloud-offline' | 'cloud-upload' | 'shield-checkmark';
  title: string;
  actionable: boolean;
  attentionCount: number;
}

export interface SafetyScene {
  kind: SyncSafety['kind'];
  escalated: boolean;
  /**
   * The full attention count, not limited by the cap on exposed; null when nothing needs
   * attention.
   */
  heroNumber: number | null;
  sheltered: number;
  shelteredTone: 'frost' | 'green';
  enroute: number;
  exposed: number;
  /** What the caps left out. */
  overflow: { sheltered: number; exposed: number };
}

export const SAFETY_SCENE_CAPS = { sheltered: 8, enroute: 4, exposed: 5 } as const;

type Counts<Name extends string> = Partial<Record<Name, unknown>>;

/**
 * Whatever cannot be read as a number counts as 0, and so does a negative value, so one bad count
 * cannot lower a sum.
 */
const countOf = (value: unknown) => Math.max(0, lenientNumber(value) ?? 0);

/** How safe the worker's attendance is on its way to the server, in one line. */
export function deriveSyncSafety(
  status: Counts<'pendingCount' | 'failedCount' | 'needsReviewCount' | 'deadLetterCount'> & { isOnline?: boolean },
): SyncSafety {
  // Of the review and dead-letter counts only the larger is added, not both: 1 failed, 3 in review
  // and 2 dead letters give 4, not 6.
  const attentionCount =
    countOf(status.failedCount) + Math.max(countOf(status.needsReviewCount), countOf(status.deadLetterCount));
  if (attentionCount > 0) {
    const title =
      attentionCount === 1
        ? 'Un pontaj are nevoie de o verificare'
        : `${attentionCount} pontaje au nevoie de o verificare`;
    return { kind: 'needs_review', tone: 'amber', ion: 'alert-circle', title, actionable: true, attentionCount };
  }
  const calm = { actionable: false, attentionCount };
  // Only an explicit false means offline; a missing value goes on to the pending count.
  if (status.isOnline === false) {
    const title = 'Orele tale sunt salvate pe telefon';
    return { ...calm, kind: 'offline_safe', tone: 'ink', ion: 'cloud-offline', title };
  }
  const pending = countOf(status.pendingCount);
  if (pending > 0) {
    const title = pending === 1 ? 'Un pontaj se trimite…' : `${pending} pontaje se trimit…`;
    return { ...calm, kind: 'sending', tone: 'amber', ion: 'cloud-upload', title };
  }
  return { ...calm, kind: 'all_synced', tone: 'green', ion: 'shield-checkmark', title: 'Toate pontajele trimise' };
}

export function deriveSafetyScene(
  input: Counts<'needsAttention' | 'pendingCount' | 'shelteredCount'> & { kind?: SyncSafety['kind'] },
): SafetyScene {
  const { kind = 'all_synced' } = input;
  const isOffline = kind === 'offline_safe';
  const [attention, pending] = [countOf(input.needsAttention), countOf(input.pendingCount)];
  // Offline, the pending records move into the sheltered group and enroute becomes 0, so none is
  // counted twice. With 6 sheltered and 7 pending that makes 13, of which 8 are shown and 5 go to
  // the overflow.
  const safe = countOf(input.shelteredCount) + (isOffline ? pending : 0);
  const sheltered = Math.min(safe, SAFETY_SCENE_CAPS.sheltered);
  const exposed = Math.min(attention, SAFETY_SCENE_CAPS.exposed);
  return {
    kind,
    escalated: attention > 0,
    heroNumber: attention > 0 ? attention : null,
    sheltered,
    shelteredTone: isOffline ? 'frost' : 'green',
    enroute: isOffline ? 0 : Math.min(pending, SAFETY_SCENE_CAPS.enroute),
    exposed,
    overflow: { sheltered: safe - sheltered, exposed: attention - exposed },
  };
}
