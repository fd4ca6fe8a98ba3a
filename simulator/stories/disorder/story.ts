import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { DEMONSTRATION } from '../../backend/demonstration/ids';
import type { Fault } from '../../backend/faults';
import { createDice } from '../../testing/dice';

/**
 * Who decides on attendance: the native core by itself, the core and the worker's schedule, the core at the worker's word,
 * or the application on a phone without a core, with and without the ledger.
 */
const PHONES = ['automatic', 'scheduled', 'commanded', 'withoutCore', 'withoutLedger'] as const;
const CORE_MEMBERS = [
  'listPendingAttendanceOutbox',
  'claimPendingAttendanceOutbox',
  'ackAttendanceOutboxResult',
  'getUiProjection',
  'resolveCloseGuard',
] as const;
const OCCASIONS = ['sync', 'forceSync', 'background'] as const;
const SESSION_ENDS = ['expireSession', 'revokeSession', 'rotateToken'] as const;

/** What a worker hands in beside his hours, and what takes it on the server. */
const PAPERS = {
  message: ['mobileAgentControlPlane:replyToThreadForSession'],
  photo: [
    'mobileAgentControlPlane:beginWorkerPhotoProofUploadForSession',
    'mobileAgentControlPlane:finalizeWorkerPhotoProofUploadForSession',
    '/storage/put',
  ],
  taskReport: [
    'tasks:completeTaskForSession',
    'mobileAgentControlPlane:ingestMobileEventsForSession',
    'mobileAgentControlPlane:ingestFieldActionsForSession',
  ],
  problem: ['mobileAgentControlPlane:ingestFieldActionsForSession'],
  incident: ['safetyIncidents:reportIncident'],
  materialRequest: ['mobileAgentControlPlane:ingestFieldActionsForSession'],
  materialUse: ['mobileAgentControlPlane:ingestFieldActionsForSession'],
  quantity: ['worksiteQuantitiesSession:recordQuantityForSession'],
  journalNote: ['mobileAgentControlPlane:ingestFieldActionsForSession'],
  leave: ['absences:createForWorkerSession'],
  dispute: ['disputes:createDisputeForSession'],
  signature: ['forms:signWorkerDocumentForSession'],
};

export type Paper = keyof typeof PAPERS;
export const targetsOf = (paper: Paper) => PAPERS[paper];

export type PhoneKind = (typeof PHONES)[number];
export type CoreMember = (typeof CORE_MEMBERS)[number];
export type Occasion = (typeof OCCASIONS)[number];
export const WORKERS = ['ion', 'andrei'] as const;
export type Worker = (typeof WORKERS)[number];
export type Site = keyof typeof SITE_IDS;

/** The server throws on every operation of this site, until everything else has arrived. */
export const SPOILT_SITE: Site = 'spoilt';
export const SITE_IDS = { ...DEMONSTRATION.sites, spoilt: 'site_spoilt' };

export const hasCore = (phone: PhoneKind) => phone !== 'withoutCore' && phone !== 'withoutLedger';
export const isAutomatic = (phone: PhoneKind) => phone === 'automatic' || phone === 'scheduled';

export type Step =
  | { do: 'come'; to: Site }
  /** The office checks the worker in, and his phone takes the visit over. */
  | { do: 'comeByOffice'; to: Site }
  /** The resolver may find the core's check-out before the sync engine does. */
  | { do: 'go'; isResolverFirst: boolean }
  /** With the application open. */
  | { do: 'goAtEndOfShift'; at: Site }
  /** The first of two shifts ends, there or elsewhere. The worker stays, and opens the application at some time. */
  | { do: 'outlastShift'; at: Site; opensAfterMinutes: number }
  /** The office gives the visit that was forgotten its end. */
  | { do: 'closeByOffice' }
  /** The worker stays longer than anybody works. */
  | { do: 'forgetToGo' }
  /** Something of the story's kind of paper. */
  | { do: 'handIn' }
  /** The worker looks whether his last one has gone, and sends what is still in its form. */
  | { do: 'openForm' }
  /** The office has changed what no signature has reached yet. */
  | { do: 'changeDocuments' }
  /** The office puts an end to what the papers are about, while some of them may be on their way. */
  | { do: 'endSubject' }
  /** For a whole evening the phone tries in vain, as often as it is looked at. */
  | { do: 'outlastServer' }
  | { do: 'wait'; minutes: number }
  | { do: 'signOut' }
  | { do: 'signIn'; worker: Worker }
  /** Nobody waits for it when it happens in the background. */
  | { do: 'synchronise'; on: Occasion; inBackground: boolean }
  | { do: 'restartEngine' }
  /**
   * The application's JavaScript ends alone, in the midst of a sync: the worker restarts it, or a push had started it.
   */
  | { do: 'endJavaScript'; by: 'restart' | 'push'; inTransaction: number }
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

/** After that the core takes a visit for a forgotten one. */
export const LONGEST_SHIFT = 3 * 3_600_000;

export interface Story {
  phone: PhoneKind;
  paper: Paper;
  steps: Step[];
  /** How many of the steps come before the papers of the next morning. */
  evening: number;
}

const SITES: Site[] = ['aviatiei', 'titan'];
export const INGEST = 'attendanceMobileIngest:ingestBatch';
const TARGETS = [
  INGEST,
  INGEST,
  'attendanceMobileIngest:lookupExactReceipts',
  'timeEntries:checkIn',
  'timeEntries:checkOut',
  'mobileSessionBootstrap:getMobileSessionBootstrapV2',
  '/auth/worker/refresh',
];
/** The server says of an ended session in two ways: to attendance, and to all else. */
const faultsWith = (code: string): Fault[] => [
  { do: 'drop' },
  { do: 'drop' },
  { do: 'drop', lost: 'request' },
  { do: 'hold' },
  { do: 'hide' },
  { do: 'fail' },
  { do: 'fail', data: { code, message: 'Worker session is invalid' } },
];
const FAULTS = faultsWith('invalid_worker_session');
const PAPER_FAULTS = faultsWith('invalid_session');

/** What happens to two workers who share a phone. The same number always tells the same. */
export function tell(number: number): Story {
  const { below, oneIn, anyOf } = createDice(number);
  const phone = PHONES[number % PHONES.length]!;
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
  const failInUnknownWords = (): Step => {
    const message = "Call to function 'NativeStatement.runAsync' has been rejected";
    const fault = {
      store: 'databases',
      operation: 'write',
      matching: 'INTO outbox_v2',
      effect: 'fail',
      message,
    } as const;
    return { do: 'failStorage', fault: { ...fault, times: 1 + below(3) } };
  };
  const setClock = (): Step => ({ do: 'setClock', wrongByMinutes: below(600) - 300 });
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
    failInUnknownWords,
    changeNetwork,
    () => ({ do: 'wait', minutes: 5 + below(45) }),
    () => ({ do: 'breakConnection' }),
    () => ({ do: 'endFaults' }),
    () => ({ do: 'endSession', how: anyOf(SESSION_ENDS) }),
    () => ({ do: 'restartEngine' }),
    () => ({ do: 'switchPhoneOffAndOn' }),
  ];
  if (hasCore(phone)) {
    disturbances.push(setClock, () => ({ do: 'breakCore', member: anyOf(CORE_MEMBERS), afterItsWork: oneIn(2) }));
  }
  const meanwhile = () => Array.from({ length: below(4) }, () => anyOf(disturbances)());
  const changeHands = (): Step[] => {
    return [{ do: 'signOut' }, ...meanwhile(), { do: 'signIn', worker: anyOf(['ion', 'andrei']) }];
  };
  const sometimes = (inHowMany: number) => hasCore(phone) && oneIn(inHowMany);
  const stay = (site: Site): Step[] => {
    if (phone !== 'scheduled') return meanwhile();
    const at = anyOf(SITES);
    const opensAfterMinutes = (at === site ? 20 : 0) + below(50);
    // With long waits on top, the core would take the visit for a forgotten one.
    return [...meanwhile().filter((step) => step.do !== 'wait'), { do: 'outlastShift', at, opensAfterMinutes }];
  };
  const leave = (site: Site): Step[] => {
    if (sometimes(5))
      return [{ do: 'forgetToGo' }, ...(site !== SPOILT_SITE && oneIn(2) ? [{ do: 'closeByOffice' } as const] : [])];
    if (phone === 'scheduled' && oneIn(2)) return [{ do: 'goAtEndOfShift', at: site }];
    return [{ do: 'go', isResolverFirst: sometimes(2) }];
  };
  const visit = (): Step[] => {
    const site = sometimes(8) ? SPOILT_SITE : anyOf(SITES);
    return [
      ...(sometimes(4) ? [setClock()] : []),
      ...meanwhile(),
      ...(oneIn(3) ? changeHands() : []),
      { do: site !== SPOILT_SITE && sometimes(5) ? 'comeByOffice' : 'come', to: site },
      ...stay(site),
      ...leave(site),
    ];
  };
  const steps: Step[] = [{ do: 'signIn', worker: 'ion' }, ...Array.from({ length: 2 + below(3) }, visit).flat()];
  const papers = Object.keys(PAPERS) as Paper[];
  const paper = papers[number % papers.length]!;
  const day = withEndsOfJavaScript(withPapers(steps, paper, number), number);
  const untilEvening = [...day, ...eveningWithoutServer(phone, paper, number)];
  return { phone, paper, steps: [...untilEvening, ...nextMorning(paper, number)], evening: untilEvening.length };
}

/** Two papers on one thing, without an answer or without a network, which the office may end meanwhile. Other dice again. */
function nextMorning(paper: Paper, number: number): Step[] {
  const { below, oneIn } = createDice(number + 2 ** 28);
  // A signature is drawn under what the server shows.
  const isOffline = paper !== 'signature' && oneIn(2);
  const loseAnswer = (target: string): Step => ({
    do: 'meetFault',
    target,
    fault: { do: 'drop' },
    times: 1 + below(2),
  });
  return [
    ...(isOffline ? [{ do: 'network', isThere: false } as const] : PAPERS[paper].map(loseAnswer)),
    { do: 'handIn' },
    ...(oneIn(2) ? [{ do: 'openForm' } as const] : []),
    ...(oneIn(3) ? [{ do: 'failStorage', fault: DEATH } as const] : []),
    { do: 'handIn' },
    ...(oneIn(2) ? [{ do: 'endSubject' } as const] : []),
    { do: 'openForm' },
  ];
}

const DEATH: StorageFault = { store: 'databases', operation: 'write', after: 3, times: 1, effect: 'die' };

/** The workers have gone, and one of them hands something in that nobody answers. These dice are others again. */
function eveningWithoutServer(phone: PhoneKind, paper: Paper, number: number): Step[] {
  const { oneIn } = createDice(number + 2 ** 29);
  // A signature is drawn under what the server shows.
  if (paper === 'signature' || !oneIn(4)) return [];
  const fault = oneIn(2)
    ? ({ do: 'drop', lost: 'request' } as const)
    : ({ do: 'fail', data: { code: 'invalid_session', message: 'Worker session is invalid' } } as const);
  return [
    ...(hasCore(phone) && oneIn(2) ? [{ do: 'setClock', wrongByMinutes: 26 * 60 } as const] : []),
    ...PAPERS[paper].map((target) => ({ do: 'meetFault', target, fault, times: 1000 }) as const),
    { do: 'handIn' },
    { do: 'outlastServer' },
  ];
}

/** The dice are others, so that the story around it stays as it was. */
function withEndsOfJavaScript(steps: Step[], number: number): Step[] {
  const { below, anyOf } = createDice(number + 2 ** 30);
  const place = 1 + below(steps.length);
  const end: Step = { do: 'endJavaScript', by: anyOf(['restart', 'push'] as const), inTransaction: 1 + below(3) };
  return [...steps.slice(0, place), end, ...steps.slice(place)];
}

/** Twice a worker hands something in. The dice are others, so that the story around it stays as it was. */
function withPapers(steps: Step[], paper: Paper, number: number): Step[] {
  const { below, oneIn, anyOf } = createDice(-number);
  const meetFault = (): Step => {
    return { do: 'meetFault', target: anyOf(PAPERS[paper]), fault: anyOf(PAPER_FAULTS), times: 1 + below(3) };
  };
  const failStorage = (): Step => {
    const effect = anyOf(['die', 'die', 'fail'] as const);
    const store = anyOf(['databases', 'keyValue'] as const);
    return { do: 'failStorage', fault: { store, operation: 'write', after: below(12), times: 1, effect } };
  };
  const handIn = (): Step[] => [
    ...(oneIn(2) ? [meetFault()] : []),
    ...(oneIn(3) ? [failStorage()] : []),
    { do: 'handIn' },
    ...(paper === 'signature' && oneIn(2) ? [{ do: 'changeDocuments' } as const] : []),
  ];
  let isSignedIn = false;
  const places = steps.flatMap((step, place) => {
    if (step.do === 'signIn' || step.do === 'signOut') isSignedIn = step.do === 'signIn';
    return isSignedIn ? [place] : [];
  });
  const chosen = [anyOf(places), anyOf(places)];
  return steps.flatMap((step, place) => [step, ...chosen.filter((one) => one === place).flatMap(handIn)]);
}
