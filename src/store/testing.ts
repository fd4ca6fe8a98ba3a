import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { phonePath } from '@/platform/node/phoneFolder';
import { createAuthStore } from './auth/createAuthStore';

export const { company: COMPANY } = DEMONSTRATION;
export const { ion: ION, andrei: ANDREI } = DEMONSTRATION.workers;

const started: { end(newToken: string | null): void }[] = [];
let backend: Backend;
let folder: string;

/** A deployment of its own for the tests of one file, on a phone that forgets between them. */
export function withBackend(): () => Backend {
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'session-backend-'));
    backend = await createBackend({ folder, clock });
    process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
  });
  afterAll(async () => {
    for (const application of started.splice(0)) application.end(null);
    // What waits to ask again finds that nobody is signed in any more.
    await phone.time.advance(10_000);
    await backend.close();
    rmSync(folder, { recursive: true });
  });
  beforeEach(async () => {
    // What an earlier one still asks for is void, and writes nothing into the phone of this test.
    for (const application of started) application.end('replaced');
    phone.storage.setFaults([]);
    phone.network.connect();
    backend.controls.liftFault();
    await keyValue.multiRemove(await keyValue.getAllKeys());
    // A database that is open keeps its key, which lies under a service of its own.
    for (const key of secureKeys().filter((one) => !one.includes('/'))) await secureStore.deleteItem(key);
  });
  return () => backend;
}

export function secureKeys(): string[] {
  return readdirSync(phonePath('secure')).map((name) => decodeURIComponent(name.replace(/\.txt$/, '')));
}

/** Everything that the phone keeps outside its secure store. */
export function openTexts(): string {
  const open = phonePath('keyValue');
  return readdirSync(open)
    .map((name) => readFileSync(join(open, name), 'utf8'))
    .join('\n');
}

/** What the next start of the application finds. */
export async function startApplication() {
  const { useAuthStore, partners, endLeftSessions } = createAuthStore();
  started.push({ end: (sessionToken) => useAuthStore.setState({ sessionToken }) });
  await useAuthStore.getState().loadStoredAuth();
  return { session: useAuthStore.getState, partners, endLeftSessions };
}

export type Application = Awaited<ReturnType<typeof startApplication>>;

export async function signIn(application: Application, workerId: string): Promise<string> {
  const link = backend.controls.createSignInLink({ workerId });
  expect(await application.session().loginWithToken(link, { takesOver: true })).toMatchObject({ success: true });
  return application.session().sessionToken!;
}

export async function withSessionOf(workerId: string): Promise<Application> {
  const application = await startApplication();
  await signIn(application, workerId);
  return application;
}

/** Resolves once the backend has been asked again after this call. */
export async function askedAgain(name: string): Promise<void> {
  const count = () => backend.controls.readJournal().filter((entry) => entry.name === name).length;
  const before = count();
  await until(() => expect(count()).toBeGreaterThan(before));
}
