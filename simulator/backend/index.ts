import { join } from 'node:path';
import { Calls } from './calls';
import { type Controls, createControls, type Push } from './controls';
import type { BackendFunction } from './define';
import { seedDemonstration } from './demonstration';
import { Faults } from './faults';
import { functions as builtInFunctions } from './functions';
import { authActions } from './http/auth';
import { consentActions } from './http/consent';
import { mobileActions } from './http/mobile';
import { recoveryActions } from './http/recovery';
import { BackendHttpServer } from './httpServer';
import { Journal } from './journal';
import { SingleCalls } from './singleCalls';
import { createStorage, type Storage } from './storage';
import { Objects } from './storage/objects';
import { storageActions } from './storage/requests';
import { Store, type Writer } from './store';
import { SyncServer } from './sync';

export { DEMONSTRATION } from './demonstration';
export type { Controls, Push };

export interface BackendOptions {
  /** Everything the backend knows is kept here. */
  folder: string;
  /** A free one when left out. */
  port?: number;
  /** The simulated time. */
  clock: { now(): number };
  /** The local pages that may talk to the backend, such as "http://localhost:8081". */
  pageOrigins?: readonly string[];
  /** Where pages find the backend, when another server stands in front of it. */
  publicAddress?: string;
  deliverPush?(push: Push): void;
  /** Further functions, or others in place of the built-in ones. */
  functions?: Readonly<Record<string, BackendFunction>>;
}

export interface Backend {
  /** The deployment URL, for the client and for the HTTP actions alike. */
  address: string;
  controls: Controls;
  storage: Storage;
  /** Writes documents as the office would; watched queries follow. */
  change<T>(run: (db: Writer) => T): T;
  /** To be told when the simulated time was moved: watched queries are run again. */
  timeMoved(): void;
  close(): Promise<void>;
}

/** The deployment that the application talks to during development and in tests. */
export async function createBackend(options: BackendOptions): Promise<Backend> {
  const { folder, port = 0, clock, pageOrigins = [], deliverPush = () => undefined } = options;
  const now = () => clock.now();
  const store = new Store(folder, now);
  const objects = new Objects(join(folder, 'objects'));
  const storage = createStorage(objects, now, (): string => options.publicAddress ?? server.address);
  store.transact((db) => seedDemonstration(db, now(), storage));

  const journal = new Journal(now);
  const faults = new Faults((target) => sync.refreshFunction(target));
  const calls = new Calls({ ...builtInFunctions, ...options.functions }, store, storage, journal, now);
  const sync = new SyncServer(calls, faults, journal);
  store.onCommit((changed) => sync.refresh(changed));

  const controls = createControls({ store, storage, faults, journal, sync, deliverPush, now });
  const actions = { ...authActions, ...consentActions, ...mobileActions, ...recoveryActions };
  const server = new BackendHttpServer({
    store,
    faults,
    journal,
    sync,
    singleCalls: new SingleCalls(calls, faults, journal),
    controls,
    actions,
    storageActions: storageActions(objects, storage, store, now),
    pageOrigins,
    now,
  });
  await server.listen(port);

  return {
    address: server.address,
    controls,
    storage,
    change: (run) => store.transact(run),
    timeMoved: () => sync.refresh(),
    async close() {
      sync.close();
      await server.close();
      store.close();
    },
  };
}
