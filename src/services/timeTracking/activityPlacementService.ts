import { keyValue } from '#platform/keyValue';
import { normalizeActivityPlacement } from '@/utils/activityVocabulary';

/** Where the worker can say that he carries the phone, in the order in which it is offered. */
export const DECLARED_ACTIVITY_PLACEMENT_OPTIONS = [
  'trouser_pocket',
  'belt',
  'shirt_pocket',
  'jacket_pocket',
  'hand',
  'other',
] as const;

export type DeclaredActivityPlacement = (typeof DECLARED_ACTIVITY_PLACEMENT_OPTIONS)[number];

const KEY = '@activity_declared_placement';
const DEFAULT_PLACEMENT: DeclaredActivityPlacement = 'trouser_pocket';

function normalize(placement: string | null | undefined): DeclaredActivityPlacement {
  const known = normalizeActivityPlacement(placement);
  return known === 'unknown' ? DEFAULT_PLACEMENT : known;
}

export class ActivityPlacementService {
  private placement = DEFAULT_PLACEMENT;
  private isInitialized = false;

  async initialize(): Promise<void> {
    if (this.isInitialized) return;
    const stored = await keyValue.getItem(KEY).catch(() => null);
    // The worker may have chosen while the stored choice was being read.
    if (!this.isInitialized) this.placement = normalize(stored);
    this.isInitialized = true;
  }

  getDeclaredPlacementSync(): DeclaredActivityPlacement {
    return this.placement;
  }

  async getDeclaredPlacement(): Promise<DeclaredActivityPlacement> {
    await this.initialize();
    return this.placement;
  }

  /** The choice holds until the process ends, also when it could not be stored. */
  async setDeclaredPlacement(placement: string): Promise<DeclaredActivityPlacement> {
    const chosen = normalize(placement);
    this.placement = chosen;
    this.isInitialized = true;
    await keyValue.setItem(KEY, chosen).catch(() => undefined);
    return chosen;
  }
}

export const activityPlacementService = new ActivityPlacementService();
