/*
 * Plays a change of worker that breaks off half-way and checks that the next start seals the
 * earlier worker's texts, while the application can still read them.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { createStore } from 'zustand/vanilla';
import { keyValue } from '#platform/keyValue';
import { ANDREI, COMPANY, ION, openTexts } from '../testing';
import { sealWhatOthersLeft } from './privateTexts';
import type { AuthState } from './types';

const of = (workerId: string | null) =>
  ({ isLoading: false, isAuthenticated: workerId !== null, workerId, user: { companyId: COMPANY } }) as AuthState;

/**
 * Subscribes while the session is still loading, because the step out of loading is what makes
 * sealWhatOthersLeft act at a start.
 */
function startWith(workerId: string | null) {
  const session = createStore<AuthState>(() => ({ ...of(null), isLoading: true }));
  sealWhatOthersLeft(session);
  session.setState(of(workerId));
  return session;
}

test('a colleague’s texts are sealed also when Android ended the application in the middle of the change', async () => {
  const session = startWith(ION);
  await keyValue.setItem('draft', 'I was at the doctor');
  await until(() => expect(openTexts()).toContain(ION));
  // Failing writes stand for the process that died: the sealing cannot finish, and the note of
  // whose texts are open still names ION.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'fail' }]);
  session.setState(of(ANDREI));
  await until(async () => expect(await keyValue.getItem('draft')).toBe('I was at the doctor'));
  phone.storage.setFaults([]);

  // The second start finds ION in that note instead of ANDREI, and so seals.
  startWith(ANDREI);
  await until(() => expect(openTexts()).not.toContain('doctor'));
  expect(await keyValue.getItem('draft')).toBe('I was at the doctor');
  await until(() => expect(openTexts()).toContain(ANDREI));
  startWith(null);
  await until(() => expect(openTexts()).not.toContain(ANDREI));
});
