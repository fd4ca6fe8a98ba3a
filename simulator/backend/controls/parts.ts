import type { Faults } from '../faults';
import type { Journal } from '../journal';
import type { Store } from '../store';
import type { SyncServer } from '../sync';

/** A message as the push service would hand it to a phone. */
export interface Push {
  token: string;
  title?: string;
  body?: string;
  data: Record<string, unknown>;
}

export interface ControlParts {
  store: Store;
  faults: Faults;
  journal: Journal;
  sync: SyncServer;
  deliverPush(push: Push): void;
  now(): number;
}
