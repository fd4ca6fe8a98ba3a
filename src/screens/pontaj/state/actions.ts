import { createStore } from 'zustand/vanilla';
import { haptics } from '#platform/haptics';
import type { TimeTracking } from '@/hooks/useTimeTracking';
import { copy } from '@/i18n/copy';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import type { NativeDisplayFix } from '@/services/attendanceCore/displayEligibility';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import {
  resolveManualSelfCheckPolicy,
  SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE,
} from '@/services/attendanceMode/manualSelfCheckPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { ProjectRecord } from '@/services/sites/attendanceGeofences';
import { chooseProjectAt, projectIdOf } from '@/services/sites/projectPlace';
import { type ManualRescueDecision, resolvePontajManualRescue } from '@/services/timeTracking/manualRescue';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ActiveSession, CheckInResult } from '@/services/timeTracking/timeTrackingService/types';
import { askForPermission } from '@/services/workerSession/permissionState';
import { consentOwner, type SessionOwner, useAuthStore } from '@/store/authStore';
import { isSignedIn, readSignedInWorker } from '@/store/signedIn';
import { asClockStandsNow, isWaitOver, phoneTime, startWait, type Wait } from '@/utils/time';
import { answerWithin, sleep } from '@/utils/timeLimit';
import { hoursByClock } from '@/utils/workedHours';
import { formatWorkerTime } from '@/utils/workerDate';
import { explainRefusal, NOT_CONFIRMED } from '../rules/refusals';
import { deriveShiftReceipt, type ShiftReceipt } from '../rules/shiftReceipt';
import {
  confirmCheckOut,
  explainManualRescueHold,
  explainPendingManualResult,
  offerReset,
  tell,
  tellBackAtWork,
  tellFailure,
  tellSuccess,
} from './alerts';
import { checkInWithPhoto, NOT_RECORDED, notingPress, PLACE_LIFE_MS } from './photoCheckIn';

/** What the screen knows at the moment of an action. */
export interface ActionFacts {
  /** For whom the screen was drawn. */
  owner: SessionOwner;
  tracking: Pick<TimeTracking, 'activeSession' | 'hasHydratedSession' | 'checkIn' | 'checkOut' | 'forceReset'>;
  /** As the screen shows it, which may be ahead of the time tracking's own session. */
  isCheckedIn: boolean;
  /** When the running visit began, by the phone's clock as it stands now. */
  runningSince: number | null;
  /** He has ended his duty before its hours are over, and the phone no longer looks where he is. */
  hasFinished: boolean;
  /** The phone checks him in without his hand, as things stand. */
  recordsAlone: boolean;
  /** He lets the phone see where he is. */
  isLookedFor: boolean;
  /** He would let it, and begins each visit by a press. */
  lacksPermission: boolean;
  isHistoryReady: boolean;
  isReadOnly: boolean;
  candidates: readonly ProjectRecord[];
  assignmentScope: ManualAttendanceScope | null;
  /** The native core's position, if it may still be used. */
  readFix(): NativeDisplayFix | null;
  /** Else the screen asks it every few seconds. */
  askCore(): Promise<void>;
}

interface LastFix extends NativeDisplayFix {
  /** Until then he is taken to be there. */
  life: Wait;
}

export interface ActionState {
  isCheckingIn: boolean;
  isCheckingOut: boolean;
  isPickerOpen: boolean;
  isDisputeOpen: boolean;
  /** Of the last press of the start button. */
  lastFix: LastFix | null;
  receipt: ShiftReceipt | null;
}

export const WEAK_ACCURACY_M = 100;

/** The core looks where he is as soon as it may. */
const MOST_LOOKS = 20;
const LOOKS_EVERY_MS = 500;

/** So long he waits to read whether his chief has it. */
const SENDING_LIMIT_MS = 3000;

export function buildPontajActiveSessionKey(session: ActiveSession | null): string | null {
  const { workerId, projectId, checkInTime, localEntryId, offlineV2EntryId } = session ?? {};
  const parts = [workerId, projectId, checkInTime, localEntryId, offlineV2EntryId];
  return parts.filter((part) => String(part ?? '') !== '').join('|') || null;
}

/** Where the worker stood at his last press, while that still says where he is. */
export function findAvailableProject(lastFix: LastFix | null, candidates: readonly ProjectRecord[]) {
  return lastFix && !isWaitOver(lastFix.life) ? chooseProjectAt(lastFix, candidates) : null;
}

export function getManualRescueDecision(facts: ActionFacts, projectId?: string): ManualRescueDecision {
  const session = useAuthStore.getState();
  return resolvePontajManualRescue({
    platform: 'android',
    config: pontajModeService.getConfig(),
    owner: facts.owner,
    currentOwner: consentOwner(session),
    currentSessionGeneration: session.sessionGeneration,
    candidates: facts.candidates,
    assignmentScope: facts.assignmentScope,
    projectId,
    readOnly: facts.isReadOnly,
    hydrated: facts.tracking.hasHydratedSession && facts.isHistoryReady,
    active: facts.isCheckedIn,
  });
}

/** What a worker does by hand on the attendance screen, and what he is told of it. One worker's: none outlives him. */
export class PontajActions {
  readonly store = createStore<ActionState>(() => ({
    isCheckingIn: false,
    isCheckingOut: false,
    isPickerOpen: false,
    isDisputeOpen: false,
    lastFix: null,
    receipt: null,
  }));
  private isInFlight = false;

  constructor(private readonly readFacts: () => ActionFacts) {}

  readonly openDispute = () => this.store.setState({ isDisputeOpen: true });
  readonly closeDispute = () => this.store.setState({ isDisputeOpen: false });
  readonly closePicker = () => this.store.setState({ isPickerOpen: false });
  readonly dismissReceipt = () => this.store.setState({ receipt: null });
  readonly forgetLastFix = () => {
    if (this.store.getState().lastFix) this.store.setState({ lastFix: null });
  };

  /** No weaker position counts: where no photo can stand in for a better one, it may name the wrong one of two sites. */
  readonly handleCheckIn = async ({ weakestM = Number.POSITIVE_INFINITY } = {}): Promise<void> => {
    const facts = this.readFacts();
    const { tracking, isReadOnly, isHistoryReady, isCheckedIn } = facts;
    if (this.isInFlight || isReadOnly || !tracking.hasHydratedSession || !isHistoryReady || isCheckedIn) return;
    await this.checkingIn(
      () => notingPress({}, () => this.startWork(facts, weakestM)),
      () =>
        tellFailure(
          'Eroare pontaj',
          'Pontajul nu a putut fi finalizat sau starea locală este necunoscută. Verifică lista de pontaje și încearcă reîmprospătarea.',
        ),
    );
  };

  readonly handleManualNoGpsRescue = (): void => {
    const decision = getManualRescueDecision(this.readFacts());
    if (decision.allowed) this.store.setState({ isPickerOpen: true });
    else void this.explainHold(decision.reason);
  };

  readonly handleManualNoGpsPick = async (projectId: string): Promise<void> => {
    if (this.isInFlight) return;
    const facts = this.readFacts();
    const decision = getManualRescueDecision(facts, projectId);
    this.closePicker();
    if (!decision.allowed) return void this.explainHold(decision.reason);
    const { project, options } = decision;
    const checkIn = async () => {
      const result = await facts.tracking.checkIn(project.projectId, project.projectName, options);
      if (explainPendingManualResult(result)) return;
      if (!result.success) {
        const message = explainRefusal(result, 'Verifică istoricul înainte de a încerca din nou.');
        return tell('Pontaj neconfirmat', message);
      }
      tellSuccess(
        'Pontaj salvat pentru verificare',
        'Pontajul fără GPS a fost salvat local și necesită verificarea responsabilului.',
      );
    };
    await this.checkingIn(checkIn, () => tell('Pontaj neconfirmat', NOT_CONFIRMED));
  };

  /** For a position too weak to prove anything: a photo stands in for it. */
  readonly handlePhotoCheckIn = async (): Promise<void> => {
    const { owner, candidates } = this.readFacts();
    const { lastFix } = this.store.getState();
    const project = findAvailableProject(lastFix, candidates);
    if (!project) {
      return tell('GPS necesar', 'Nu am putut găsi automat locul de muncă. Activează GPS-ul și încearcă din nou.');
    }
    const asked = {
      projectId: projectIdOf(project) ?? '',
      projectName: project.name ?? '',
      gpsAccuracy: lastFix?.accuracyM ?? undefined,
    };
    await checkInWithPhoto(owner.workerId, asked, (...visit) => this.readFacts().tracking.checkIn(...visit));
  };

  readonly handleCheckOut = async ({ skipConfirmation = false } = {}): Promise<void> => {
    if (this.isInFlight) return;
    this.isInFlight = true;
    haptics.impact('medium');
    const meant = buildPontajActiveSessionKey(this.readFacts().tracking.activeSession);
    try {
      if (!skipConfirmation && !(await confirmCheckOut())) return;
      this.store.setState({ isCheckingOut: true });
      await this.commitCheckOut(meant);
    } catch {
      tellFailure('Eroare', 'A apărut o eroare la check-out');
    } finally {
      this.isInFlight = false;
      this.store.setState({ isCheckingOut: false });
    }
  };

  private async checkingIn(checkIn: () => Promise<void>, onError: () => void): Promise<void> {
    this.isInFlight = true;
    this.store.setState({ isCheckingIn: true });
    await checkIn().catch(onError);
    this.isInFlight = false;
    this.store.setState({ isCheckingIn: false });
  }

  private async checkInAtPosition(lastFix: NativeDisplayFix | null): Promise<void> {
    const { candidates, tracking } = this.readFacts();
    const at = phoneTime.now();
    const config = pontajModeService.getConfig();
    const { canSelfClock, requiresSupervisorApproval, blockMessage } = resolveManualSelfCheckPolicy(config);
    if (!canSelfClock) return tellFailure('Pontaj blocat', blockMessage ?? SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE);
    if (!lastFix) return this.handleManualNoGpsRescue();
    this.store.setState({ lastFix: { ...lastFix, life: startWait(PLACE_LIFE_MS) } });
    const project = chooseProjectAt(lastFix, candidates);
    if (!project) {
      return tellFailure(
        'Eroare localizare',
        'Nu am putut găsi automat locul de muncă după GPS. Apropie-te de zonă și încearcă din nou.',
      );
    }

    const result = await tracking.checkIn(projectIdOf(project) ?? '', project.name ?? '');
    if (explainPendingManualResult(result)) return;
    if (result.success) {
      const needsApproval = config.mode === 'supervisor_approval' && requiresSupervisorApproval;
      return tellCheckedIn(result, at, needsApproval);
    }
    const refusal = explainRefusal(result, NOT_RECORDED);
    if (result.errorCode === 'already_checked_in') void this.resolveConflict(refusal);
    else tellFailure('Eroare', refusal);
  }

  /** For whoever is back the phone looks again, and records him as before. Once it sees him on a site he need not wait. */
  private async startWork({ owner, hasFinished }: ActionFacts, weakestM: number): Promise<void> {
    const canSelfClock = () => resolveManualSelfCheckPolicy(pontajModeService.getConfig()).canSelfClock;
    if (hasFinished) await timeTrackingService.clearExplicitDutyStop(owner.companyId, owner.workerId);
    const fix = hasFinished || canSelfClock() ? await this.findFix(weakestM) : null;
    if (!this.isOwnerSignedIn()) return;
    const { isCheckedIn, recordsAlone } = this.readFacts();
    const isLeftToPhone = hasFinished && recordsAlone && !(canSelfClock() && fix);
    if (!isCheckedIn && !isLeftToPhone) return this.checkInAtPosition(fix);
    if (hasFinished) tellBackAtWork();
  }

  /** Waits for it. Android takes back what he allowed "only this time", and nobody else asks him again. */
  private async findFix(weakestM: number): Promise<NativeDisplayFix | null> {
    let isAsked = false;
    for (let looks = 0; ; looks += 1) {
      const { isLookedFor, lacksPermission, isCheckedIn, readFix, askCore } = this.readFacts();
      const fix = readFix();
      if (fix && (fix.accuracyM ?? 0) <= weakestM) return fix;
      if (isCheckedIn || looks === MOST_LOOKS) return null;
      if (lacksPermission && !isAsked) {
        isAsked = true;
        if ((await askForPermission('location').catch(() => null)) !== 'granted') return null;
        await askCore();
      } else if (isLookedFor) void askCore();
      else return null;
      await sleep(LOOKS_EVERY_MS);
    }
  }

  private async resolveConflict(error: string): Promise<void> {
    haptics.notification('error');
    if (!(await offerReset(error)) || !this.isOwnerSignedIn()) return;
    try {
      await this.readFacts().tracking.forceReset();
      tellSuccess('Resetare reușită', 'Poți încerca să te pontezi din nou.');
    } catch {
      tellFailure('Eroare', 'Nu am putut reseta starea locală. Încearcă din nou.');
    }
  }

  /** The question may have stood for long: only the shift that it was asked for is closed. */
  private async commitCheckOut(meant: string | null, pressedAt = phoneTime.now()): Promise<void> {
    const { tracking, runningSince } = this.readFacts();
    const { activeSession: session } = tracking;
    if (!session || buildPontajActiveSessionKey(session) !== meant || !this.isOwnerSignedIn()) {
      return tellFailure(
        'Pontaj schimbat',
        'Sesiunea de pontaj nu mai este aceeași. Reîmprospătează ecranul și verifică starea curentă.',
      );
    }
    const result = await tracking.checkOut();
    if (explainPendingManualResult(result)) return;
    if (!result.success) return tellFailure('Eroare', explainRefusal(result, 'Nu s-a putut înregistra ieșirea'));
    haptics.notification('success');
    const { projectName, clockOffsetMs } = session;
    const checkIn = runningSince ?? cameAtOf(session);
    const left = result.leftAt ?? Date.parse(result.entry?.checkOut ?? '');
    const checkOut = left ? asClockStandsNow(left, clockOffsetMs) : pressedAt;
    const shift = { projectName, checkIn, checkOut, hoursWorked: hoursByClock(checkIn, checkOut) };
    this.store.setState({ receipt: deriveShiftReceipt(shift, 'pending') });
  }

  private async explainHold(reason: string): Promise<void> {
    const canDispute = !this.readFacts().isReadOnly && readSignedInWorker() !== null;
    if (await explainManualRescueHold(reason, canDispute)) this.openDispute();
  }

  private isOwnerSignedIn(): boolean {
    return isSignedIn(this.readFacts().owner);
  }
}

/** What his chief has yet to approve is not waiting to be sent. */
async function wasSent(): Promise<boolean> {
  const isSent = offlineSyncService
    .startAndForceSync()
    .then(({ success }) => success && offlineSyncService.getStatus().pendingCount === 0);
  return (await answerWithin(isSent, SENDING_LIMIT_MS).catch(() => false)) === true;
}

async function tellCheckedIn({ needsReview }: CheckInResult, at: number, needsApproval: boolean): Promise<void> {
  if (needsReview || (needsApproval && !(await wasSent()))) {
    tellSuccess(
      'Pontaj salvat cu verificare',
      'Pontajul a fost înregistrat local și a fost marcat pentru verificare/confirmare manager.',
    );
  } else if (needsApproval) {
    tellSuccess(
      'Pontaj trimis pentru aprobare',
      'Pontajul tău a fost înregistrat și trimis responsabilului pentru aprobare.',
    );
  } else {
    tellSuccess('Check-in reușit!', copy('Ai fost pontat la {{time}}', { time: formatWorkerTime(at) }));
  }
}
