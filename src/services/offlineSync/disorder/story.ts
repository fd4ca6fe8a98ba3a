import type { DEMONSTRATION } from '@simulator/backend';
import type { Fault } from '@simulator/backend/faults';
import { createDice } from '@simulator/testing/dice';
import type { StorageFault } from '@/platform/simulated/storageFault.types';

/**
 * Who decides on attendance: the native core by itself, the core at the worker's word, or the application on a phone
 * without a core, with and without the ledger.
 */
const PHONES = ['automatic', 'commanded', 'withoutCore', 'withoutLedger'] as const;
const CORE_MEMBERS = [
  'listPendingAttendanceOutbox',
  'claimPendingAttendanceOutbox',
  'ackAttendanceOutboxResult',
  'getUiProjection',
  'resolveCloseGuard',
] as const;
const OCCASIONS = ['sync', 'forceSync', 'background'] as const;
const SESSION_ENDS = ['expireSession', 'revokeSession', 'rotateToken'] as const;

export type PhoneKind = (typeof PHONES)[number];
export type CoreMember = (typeof CORE_MEMBERS)[number];
export type Occasion = (typeof OCCASIONS)[number];
export type Worker = 'ion' | 'andrei';
export type Site = keyof typeof DEMONSTRATION.sites;

export type Step =
  | { do: 'come'; to: Site }
  | { do: 'go' }
  /** The worker stays longer than anybody works. */
  | { do: 'forgetToGo' }
  | { do: 'wait'; minutes: number }
  | { do: 'signOut' }
  | { do: 'signIn'; worker: Worker }
  /** Nobody waits for it when it happens in the background. */
  | { do: 'synchronise'; on: Occasion; inBackground: boolean }
  | { do: 'restartEngine' }
  | { do: 'network'; isThere: boolean }
  | { do: 'breakConnection' }
  | { do: 'endSession'; how: (typeof SESSION_ENDS)[number] }
  | { do: 'meetFault'; target: string; fault: Fault; times: number }
  /** Answers that were held arrive now. */
  | { do: 'endFaults' }
  /** Some of these faults kill the process. */
  | { do: 'failStorage'; fault: StorageFault }
  | { do: 'switchPhoneOffAndOn' }
  | { do: 'setClock'; wrongByMinutes: number }
  /** Calls to the core fail, before it has done its work or after. */
  | { do: 'breakCore'; member: CoreMember; afterItsWork: boolean };

export interface Story {
  phone: PhoneKind;
  steps: Step[];
}

const INGEST = 'attendanceMobileIngest:ingestBatch';
const TARGETS = [
  INGEST,
  INGEST,
  'attendanceMobileIngest:lookupExactReceipts',
  'timeEntries:checkIn',
  'timeEntries:checkOut',
  'mobileSessionBootstrap:getMobileSessionBootstrapV2',
  '/auth/worker/refresh',
];
const FAULTS: Fault[] = [
  { do: 'drop' },
  { do: 'drop' },
  { do: 'drop', lost: 'request' },
  { do: 'hold' },
  { do: 'hide' },
  { do: 'fail' },
  { do: 'fail', data: { code: 'invalid_worker_session', message: 'Worker session is invalid' } },
];

/** What happens to two workers who share a phone. The same number always tells the same. */
export function tell(number: number): Story {
  const { below, oneIn, anyOf } = createDice(number);
  const phone = PHONES[number % PHONES.length]!;
  const hasCore = phone === 'automatic' || phone === 'commanded';
  let isOnline = true;

  const synchronise = (): Step => ({ do: 'synchronise', on: anyOf(OCCASIONS), inBackground: oneIn(3) });
  const meetFault = (): Step => {
    return { do: 'meetFault', target: anyOf(TARGETS), fault: anyOf(FAULTS), times: 1 + below(3) };
  };
  const failStorage = (): Step => {
    const effect = anyOf(['die', 'die', 'fail', 'full'] as const);
    const store = anyOf(['databases', 'databases', 'keyValue'] as const);
    return { do: 'failStorage', fault: { store, operation: 'write', after: below(40), times: 1 + below(3), effect } };
  };
  const changeNetwork = (): Step => {
    isOnline = !isOnline;
    return { do: 'network', isThere: isOnline };
  };
  const disturbances: (() => Step)[] = [
    synchronise,
    synchronise,
    synchronise,
    meetFault,
    meetFault,
    failStorage,
    changeNetwork,
    () => ({ do: 'wait', minutes: 5 + below(45) }),
    () => ({ do: 'breakConnection' }),
    () => ({ do: 'endFaults' }),
    () => ({ do: 'endSession', how: anyOf(SESSION_ENDS) }),
    () => ({ do: 'restartEngine' }),
    () => ({ do: 'switchPhoneOffAndOn' }),
  ];
  if (hasCore) {
    disturbances.push(
      () => ({ do: 'setClock', wrongByMinutes: below(600) - 300 }),
      () => ({ do: 'breakCore', member: anyOf(CORE_MEMBERS), afterItsWork: oneIn(2) }),
    );
  }
  const meanwhile = () => Array.from({ length: below(4) }, () => anyOf(disturbances)());
  const changeHands = (): Step[] => {
    return [{ do: 'signOut' }, ...meanwhile(), { do: 'signIn', worker: anyOf(['ion', 'andrei']) }];
  };
  const visit = (): Step[] => [
    ...meanwhile(),
    ...(oneIn(3) ? changeHands() : []),
    { do: 'come', to: anyOf(['aviatiei', 'titan']) },
    ...meanwhile(),
    { do: hasCore && oneIn(6) ? 'forgetToGo' : 'go' },
  ];
  return { phone, steps: [{ do: 'signIn', worker: 'ion' }, ...Array.from({ length: 2 + below(3) }, visit).flat()] };
}
