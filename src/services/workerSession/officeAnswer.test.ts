/*
 * Checks whom takeOfficeAnswer tells of an answer and whom it reports as still owing. Six
 * recording followers replace the real ones before each test, and a fresh sign-in keeps the answer
 * remembered from an earlier test out of the comparison. The take helper passes one answer through
 * the chain and gives back who heard it, in order, and who failed. What counts as news is decided
 * by identity, so the tests steer it by reusing or replacing section objects.
 */
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { captureSession } from '@/store/signedIn';
import type { MobileSessionBootstrap } from './mobileSessionBootstrap';
import { replaceOfficeFollowers, takeOfficeAnswer } from './officeAnswer';

const told: string[] = [];
/**
 * The follower answers with the new length of the list, which is never false, so it counts as
 * having followed.
 */
const follow = (name: string) =>
  jest.fn(async ({ generatedAt }: MobileSessionBootstrap): Promise<unknown> => told.push(`${name} ${generatedAt}`));
const followers = {
  configuration: follow('configuration'),
  manualScope: follow('manualScope'),
  projects: follow('projects'),
  core: follow('core'),
  schedule: follow('schedule'),
  home: follow('home'),
};
/**
 * One object for all answers: a section is news only when its reference differs, so a second
 * answer with this config tells nobody of it.
 */
const config = {};
const answer = (generatedAt: number, changes: object = {}) => ({ status: 'ok', generatedAt, config, ...changes });
let generation = 1;
const take = async (one: MobileSessionBootstrap) => {
  told.length = 0;
  const failing = await takeOfficeAnswer(one, captureSession());
  return [told.join(), failing.join()];
};

beforeAll(sessionStoreStarted);
beforeEach(() => {
  generation += 1;
  signIn({ companyId: 'firma', workerId: 'ana', sessionGeneration: generation });
  replaceOfficeFollowers(followers);
});

test('each is told what is new for him, and nobody of an answer that comes after a newer one', async () => {
  const projects = { rows: [] };
  expect(await take(answer(2))).toEqual(['configuration 2,manualScope 2,core 2,schedule 2', '']);
  // Neither status nor config has changed, so only those who read projects hear of it.
  expect(await take(answer(3, { projects }))).toEqual(['manualScope 3,projects 3,core 3', '']);
  expect(await take(answer(1, { projects: { rows: [] } }))).toEqual(['', '']);
  // The same time again counts as a repetition. The answer with projects stays the one compared
  // with, which is why answer 4 with the same projects brings no news either.
  expect(await take(answer(3))).toEqual(['', '']);
  expect(await take(answer(4, { projects }))).toEqual(['', '']);
});

test.each([1, 2])('whoever could not follow is told again by the answer of %i, and the others go on', async (next) => {
  followers.configuration.mockRejectedValueOnce(new Error('disk full'));
  followers.core.mockResolvedValueOnce(false);
  expect(await take(answer(1))).toEqual(['manualScope 1,schedule 1', 'configuration,core']);
  expect(await take(answer(next))).toEqual([`configuration ${next},core ${next}`, '']);
});

test('an answer of a server whose clock was ahead shuts out none of the later ones', async () => {
  // A day ahead of the present: such a time is not accepted as newer, so the answer that follows
  // is taken.
  await take(answer(Date.now() + 86_400_000));
  const now = Date.now();
  expect(await take(answer(now, { config: {} }))).toEqual([`configuration ${now},core ${now},schedule ${now}`, '']);
});

test('nobody is told of a worker who has left meanwhile, and the next one begins anew', async () => {
  // The sign-in changes while the first follower is at work, so the session is no longer current
  // when the others' turn comes.
  followers.configuration.mockImplementationOnce(async () => {
    signIn({ companyId: 'firma', workerId: 'ion', sessionGeneration: generation + 1 });
  });
  expect(await take(answer(9))).toEqual(['', '']);
  generation += 1;
  const session = { sessionId: 's', companyId: 'firma', workerId: 'ana', expiresAt: 0 };
  // The answer names ana while ion is signed in, so it is dropped before anything is remembered.
  expect(await take(answer(1, { session }))).toEqual(['', '']);
  expect(await take(answer(1))).toEqual(['configuration 1,manualScope 1,core 1,schedule 1', '']);
});
