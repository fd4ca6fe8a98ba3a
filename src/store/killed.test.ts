/*
 * Checks that a process killed at any write leaves a phone that is still consistent. A prepared
 * phone folder is copied for each attempt, a child process takes the road on the copy and dies
 * after a given number of writes, and the application is then started here on what remained. The
 * number of writes grows until a process survives, so the tests need not know how many writes a
 * road makes.
 */
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { phone } from '@simulator/testing/phone';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { keyValue } from '#platform/keyValue';
import { newTemporaryPhoneFolder, phonePath } from '@/platform/node/phoneFolder';
import type { FaultyStore } from '@/platform/simulated/storageFault.types';
import type { Road } from './killed.scenario';
import { ANDREI, COMPANY, ION, startApplication, withBackend } from './testing';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));
const backend = withBackend();
const AT_ONCE = 4;

let prepared: string;
let owners: Record<string, string>;

beforeAll(async () => {
  prepared = newTemporaryPhoneFolder();
  const link = backend().controls.createSignInLink({ workerId: ION });
  // Maps each session token that can turn up to its worker, so that a token found on the phone can
  // be compared with the worker stored beside it.
  owners = {
    [await scenario.run(prepared, 'prepare', link)]: ION,
    'renewed session of Ion': ION,
    'session of Andrei': ANDREI,
  };
});

// Fixed answers give the new sessions tokens that are known beforehand and can be looked up in
// owners.
beforeEach(() => {
  const company = { _id: COMPANY, name: 'Casa Temeinică SRL' };
  const answer = (target: string, body: object) =>
    backend().controls.addFault({ target, fault: { do: 'answer', body: { success: true, company, ...body } } });
  answer('/auth/worker/login', {
    sessionToken: 'session of Andrei',
    worker: { _id: ANDREI, name: 'Andrei Dumitru', companyId: COMPANY },
    expiresAt: Date.now() + 86_400_000,
  });
  answer('/auth/worker/refresh', {
    sessionToken: 'renewed session of Ion',
    worker: { _id: ION, name: 'Ion Popescu', companyId: COMPANY },
  });
});

/** Starts the application on what the dead process left. Without network the phone has only its own word. */
async function whoIsSignedIn(folder: string) {
  for (const store of ['keyValue', 'secure']) {
    // The old store is removed first, because copying over it would keep files that the dead
    // process did not have.
    rmSync(phonePath(store), { recursive: true });
    cpSync(join(folder, store), phonePath(store), { recursive: true });
  }
  phone.network.disconnect();
  const { session } = await startApplication();
  await session().loadTrackingConsent();
  const { isAuthenticated, sessionToken, workerId, user, trackingConsentAccepted } = session();
  const isStopped = (await keyValue.getItem('tracking')) === 'stopped';
  return { isStopped, isAuthenticated, sessionToken, workerId, userId: user?.id ?? null, trackingConsentAccepted };
}

type Finding = Awaited<ReturnType<typeof whoIsSignedIn>>;

/** Dies before the first write of a store, after it, after the second ..., until the road ends alive. */
async function dieAtEveryWrite(road: Road, store: FaultyStore, matching?: string): Promise<string[]> {
  const folders: string[] = [];
  for (let first = 0; ; first += AT_ONCE) {
    const batch = await Promise.all(
      Array.from({ length: AT_ONCE }, async (_, index) => {
        const folder = newTemporaryPhoneFolder();
        cpSync(prepared, folder, { recursive: true });
        // A process lets that many writes through and dies at the next: the first batch covers 0
        // to 3, the second 4 to 7.
        const death = { store, operation: 'write', after: first + index, matching, effect: 'die' } as const;
        const running = await scenario.start(folder, 'go', [road, death]);
        const hasSurvived = await running.answer.then(
          () => true,
          () => false,
        );
        // A survivor is still running and must be stopped. A process without an answer must have
        // died by the signal, not by an ordinary error.
        if (hasSurvived) await running.kill();
        else expect(await running.ended).toBe('SIGKILL');
        return { hasSurvived, folder };
      }),
    );
    // Keeps the order of the write counts, on which the consent test relies.
    folders.push(...batch.map(({ folder }) => folder));
    if (batch.some(({ hasSurvived }) => hasSurvived)) return folders;
  }
}

async function findingsOn(folders: string[]): Promise<Finding[]> {
  const findings: Finding[] = [];
  // One after the other, since each check replaces the same stores of this process.
  for (const folder of folders) findings.push(await whoIsSignedIn(folder));
  return findings;
}

test.each<[Road, (string | null)[]]>([
  ['signInAnother', [ION, ANDREI]],
  ['refresh', [ION]],
  ['signOut', [ION, null]],
])('a process killed at any write of "%s" leaves one whole session or none', async (road, expected) => {
  const found = new Set<string | null>();
  const folders = await Promise.all([dieAtEveryWrite(road, 'secureStore'), dieAtEveryWrite(road, 'keyValue')]);
  for (const finding of await findingsOn(folders.flat())) {
    const owner = finding.sessionToken && owners[finding.sessionToken]!;
    found.add(owner);
    expect(finding).toMatchObject({ isAuthenticated: owner !== null, workerId: owner, userId: owner });
    // The session may be gone only when the tracking has already been stopped.
    if (road === 'signOut' && owner === null) expect(finding.isStopped).toBe(true);
    if (owner !== ION) expect(finding.trackingConsentAccepted).not.toBe(true);
  }
  // Each expected outcome must really occur, so a road that never gets past its first state fails
  // too.
  expect([...found].sort()).toEqual([...expected].sort());
});

test.each<Road>(['decline', 'withdraw'])(
  'the first write of "%s" already ends the acceptance for good',
  async (road) => {
    // The first folder died before any write to the entry and must still show the acceptance; each
    // later one has at least one such write.
    const [before, ...after] = await findingsOn(await dieAtEveryWrite(road, 'keyValue', '@tracking_consent'));
    expect(before?.trackingConsentAccepted).toBe(true);
    for (const finding of after) expect(finding.trackingConsentAccepted).not.toBe(true);
  },
);
