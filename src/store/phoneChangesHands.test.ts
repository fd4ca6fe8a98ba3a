/*
 * Checks what happens to a sign-in link on a phone that somebody else used last. The phone
 * remembers whose session ended there; a colleague's link is then answered with a question about
 * that worker's waiting attendance, unless takesOver has settled it beforehand. The last test
 * follows the remembered session itself through restarts, sign-ins and a revocation.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { readEndedSession } from './auth/endedSession';
import type { WaitingAttendance } from './auth/partners';
import { ANDREI, COMPANY, ION, signIn, startApplication, withBackend } from './testing';

const backend = withBackend();
const { mihai: MIHAI } = DEMONSTRATION.workers;
const linkOf = (workerId: string) => backend().controls.createSignInLink({ workerId });

const NOTHING: WaitingAttendance = { visit: null, isUnsent: false };
const UNSENT: WaitingAttendance = { visit: null, isUnsent: true };
const AT_WORK: WaitingAttendance = { visit: { projectName: 'Nord', since: 1 }, isUnsent: false };

/** Ion was here, and has signed out. Answers who was asked about since. */
async function leftByIon(waiting: (workerId: string) => Promise<WaitingAttendance>) {
  const app = await startApplication();
  // Handed back as the same array that the partner fills, so a test also sees the questions asked
  // after this function has returned.
  const asked: string[] = [];
  app.partners.replace({
    waitingAttendance: {
      of({ workerId }) {
        asked.push(workerId);
        return waiting(workerId);
      },
    },
  });
  await signIn(app, ION);
  await app.session().logout();
  return { ...app, asked };
}

// Where the partner fails, isUnsent becomes null and not false: not knowing must not pass for
// nothing waiting.
test.each<[string, () => Promise<WaitingAttendance>, object]>([
  ['is at work', async () => AT_WORK, AT_WORK],
  ['has something unsent', async () => UNSENT, UNSENT],
  ['may have both, which nobody can tell', () => Promise.reject(new Error('silent')), { visit: null, isUnsent: null }],
])('a colleague is asked once about who has signed out and %s, and his link stays good', async (_, read, waiting) => {
  const { session, asked } = await leftByIon(read);
  // The same link serves both attempts, which shows that the question did not use it up.
  const link = linkOf(ANDREI);
  expect(await session().loginWithToken(link)).toMatchObject({
    success: false,
    otherWorker: { holder: { companyId: COMPANY, workerId: ION }, signedIn: null, invited: 'Andrei Dumitru', waiting },
  });
  expect(asked).toEqual([ION]);
  expect(await session().loginWithToken(link, { takesOver: true })).toMatchObject({ success: true });
});

test('nobody is asked who comes back himself, who takes nothing over, or about anybody but whoever was here last', async () => {
  // Only Ion would have something unsent. Andrei and Mihai have nothing waiting, so asking about
  // them does not stop the next sign-in.
  const { session, asked } = await leftByIon(async (workerId) => (workerId === ION ? UNSENT : NOTHING));
  const comeAndGo = async (workerId: string, options = {}) => {
    expect(await session().loginWithToken(linkOf(workerId), options)).toMatchObject({ success: true });
    await session().logout();
  };
  await comeAndGo(ION);
  expect(asked).toEqual([]);
  await comeAndGo(ANDREI, { takesOver: true });
  await comeAndGo(ANDREI);
  expect(asked).toEqual([]);
  // Mihai follows Andrei, so Andrei is asked about; Ion then follows Mihai. Ion's unsent work is
  // not brought up for Mihai, as he was not the last one here.
  await comeAndGo(MIHAI);
  await comeAndGo(ION);
  expect(asked).toEqual([ANDREI, MIHAI]);
});

test('whose session has ended, by himself or the office, is known until the next sign-in', async () => {
  const app = await startApplication();
  // Starts the application anew each time, so the answer comes from what the phone has stored and
  // not from memory.
  const last = async () => (await readEndedSession((await startApplication()).session()))?.workerId ?? null;
  expect(await last()).toBeNull();
  await signIn(app, ION);
  expect(await readEndedSession(app.session())).toBeNull();
  await app.session().logout();
  // A second sign-out finds nobody signed in and must not erase who was here last.
  await app.session().logout();
  expect([(await readEndedSession(app.session()))?.workerId, await last()]).toEqual([ION, ION]);

  await signIn(app, ANDREI);
  expect(await last()).toBeNull();
  backend().controls.revokeSession({ workerId: ANDREI });
  // The revocation happens at the server alone; the phone learns of it through this request.
  await app.session().refreshSession();
  expect(app.session().isAuthenticated).toBe(false);
  expect(await last()).toBe(ANDREI);
});
