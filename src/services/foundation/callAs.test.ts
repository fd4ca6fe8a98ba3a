/*
 * Runs `callAs` against a mocked `convex.mutation` and the auth store, to pin when a refused call
 * goes a second time and with which token. Each row of the table scripts what the tries meet and
 * what `refreshSession` does to the store; the tokens that arrived, the number of refreshes and
 * the final answer are then compared. A separate test replaces the worker before the call starts,
 * where nothing may be sent.
 */
import { type AuthState, useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { callAs } from './callAs';
import { convex } from './convex';

const refusal = Object.assign(new Error('no'), { data: { code: 'invalid_session', sessionCode: 'session_not_found' } });
/**
 * It carries no `data` and none of the known words, so only the pattern for a hidden reason in
 * `mayBeSessionError` lets this call go again.
 */
const hidden = new Error('[CONVEX M(visits:book)] [Request ID: 7c1] Server Error\n  Called by client');
const renew = () => useAuthStore.setState({ sessionToken: 'new' });
const handOver = () => useAuthStore.setState({ workerId: 'ion', sessionToken: 'of ion' });

afterEach(() => jest.restoreAllMocks());

interface Case {
  /** What each try meets, in turn; a function also changes who is signed in meanwhile. */
  meets?: (Error | (() => void))[];
  refreshSession?: AuthState['refreshSession'];
  /** The tokens with which it was tried. */
  tried: string[];
  answer?: string;
  refreshes?: number;
}

/**
 * The store changes before the promise settles, because the token is read again only after that.
 * The answer counts apart from the token: with true and an unchanged 'old' the call still goes
 * again.
 */
const refreshed = (change: () => void, isAccepted: boolean) => async () => {
  change();
  return isAccepted;
};

test.each<[string, Case]>([
  ['goes with the token of the moment', { tried: ['old'] }],
  ['goes once more after the token was renewed on the way', { meets: [renew], tried: ['old', 'new'] }],
  [
    'goes once more with the token for which it has asked',
    { meets: [refusal], refreshSession: refreshed(renew, true), tried: ['old', 'new'], refreshes: 1 },
  ],
  [
    'goes once more after the server has prolonged the same token',
    { meets: [refusal], refreshSession: refreshed(() => {}, true), tried: ['old', 'old'], refreshes: 1 },
  ],
  [
    'goes once more where the server hides why it failed: the session may have ended',
    { meets: [hidden], refreshSession: refreshed(renew, true), tried: ['old', 'new'], refreshes: 1 },
  ],
  [
    'does not go a third time',
    {
      meets: [refusal, refusal],
      refreshSession: refreshed(renew, true),
      tried: ['old', 'new'],
      answer: 'no',
      refreshes: 1,
    },
  ],
  [
    'ends with a session that cannot be renewed',
    { meets: [refusal], refreshSession: refreshed(() => {}, false), tried: ['old'], answer: 'no', refreshes: 1 },
  ],
  [
    'ends where nobody answers for the session',
    {
      meets: [refusal],
      // The rejection is taken as false, so the caller gets the first refusal, 'no', and not
      // 'offline'.
      refreshSession: () => Promise.reject(new Error('offline')),
      tried: ['old'],
      answer: 'no',
      refreshes: 1,
    },
  ],
  ['is not repeated for a reason of its own', { meets: [new Error('disk')], tried: ['old'], answer: 'disk' }],
  ['never goes on as the colleague who signs in meanwhile', { meets: [handOver], tried: ['old'], answer: 'no' }],
  [
    'never goes on as the colleague who signs in while the session is renewed',
    { meets: [refusal], refreshSession: refreshed(handOver, true), tried: ['old'], answer: 'no', refreshes: 1 },
  ],
])(
  'a call %s',
  async (_, { meets = [], refreshSession = async () => false, tried, answer = 'booked', refreshes = 0 }) => {
    const refresh = jest.fn(refreshSession);
    useAuthStore.setState({ workerId: 'ana', sessionToken: 'old', refreshSession: refresh });
    const tokens: unknown[] = [];
    jest.spyOn(convex, 'mutation').mockImplementation(async (_name, args) => {
      tokens.push(args?.sessionToken);
      // The token is already pushed, so the first try reads `meets[0]`. Past the end of the list
      // nothing is met and the call is booked.
      const met = meets[tokens.length - 1];
      if (typeof met === 'function') met();
      if (met) throw met instanceof Error ? met : refusal;
      return 'booked' as never;
    });
    expect(await callAs(captureSession(), 'visits:book').catch(({ message }) => message)).toBe(answer);
    // A token that was renewed on the way leaves `refreshes` at 0: it already differs from the
    // refused one, so no refresh is asked for.
    expect([tokens, refresh.mock.calls.length]).toEqual([tried, refreshes]);
  },
);

test('what one worker has begun is not sent for the next', async () => {
  useAuthStore.setState({ workerId: 'ana', sessionToken: 'old' });
  const session = captureSession();
  handOver();
  // The spy has no answer of its own: the captured session must give null as its token, which ends
  // the call before it reaches the client.
  const send = jest.spyOn(convex, 'mutation');
  await expect(callAs(session, 'visits:book')).rejects.toThrow('session_left');
  expect(send).not.toHaveBeenCalled();
});
