import type { Faults } from '../faults';
import type { Journal } from '../journal';
import type { Storage } from '../storage';
import type { Store } from '../store';
import type { SyncServer } from '../sync';

/** A message as the push service would hand it to a phone. */
export interface Push {
  token: string;
  title?: string;
  body?: string;
  data: Record<string, unknown>;
  /** Only such a message wakes a phone that sleeps. */
  priority?: 'high';
}

export interface ControlParts {
  store: Store;
  storage: Storage;
  faults: Faults;
  journal: Journal;
  sync: SyncServer;
  deliverPush(push: Push): void;
  now(): number;
}
