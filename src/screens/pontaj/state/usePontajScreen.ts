/*
 * Gathers what the phone, the office and the native core know of the worker's attendance into one
 * object for the screen to draw. The sources are read first and merged into one truth about his
 * visits; the view rules then derive what is shown, and the facts built from both are what the
 * actions decide by. Actions live as long as the screen and read the latest facts when they run,
 * not those of the render in which a button was drawn. Effects ask the core again when the phase
 * of attendance changes.
 */
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { haptics } from '#platform/haptics';
import { isOfflineV2Enabled, shouldDisableShellAnimatedTransitions } from '@/config/featureFlags';
import { openOfflineV2Database } from '@/database/findLedger';
import { isWaitingForCopy } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { useOfficeAccount } from '@/hooks/hours/useOfficeAccount';
import { useAttendanceDisplayTruth } from '@/hooks/useAttendanceDisplayTruth';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useLatest } from '@/hooks/useLatest';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useOfflineProjects } from '@/hooks/useOfflineData/useOfflineProjects';
import { useOfflineTimeEntries } from '@/hooks/useOfflineData/useOfflineTimeEntries';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { usePontajConfig } from '@/hooks/usePontajConfig';
import { useRead } from '@/hooks/useRead';
import { useReadOnlyMode } from '@/hooks/useReadOnlyMode';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useTimeTracking } from '@/hooks/useTimeTracking';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { configReadState } from '@/services/attendanceMode/configReadState';
import { resolveManualSelfCheckPolicy } from '@/services/attendanceMode/manualSelfCheckPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { feedback } from '@/services/feedback';
import { refusedCopies } from '@/services/restore/client/refusal';
import { filterProjectsByNativeSiteCache } from '@/services/sites/projectPlace';
import { useAuthStore } from '@/store/authStore';
import { hasUsableSession } from '@/store/signedIn';
import { derivePontajView } from '../rules/view';
import { type ActionFacts, findAvailableProject, getManualRescueDecision, PontajActions } from './actions';
import { getNativeUiEligibility } from './nativeWatch';
import { useMapStatus } from './useMapStatus';
import { useNativeDisplay } from './useNativeDisplay';

export type PontajScreenState = ReturnType<typeof usePontajScreen>;

/** The attendance screen's state. Behind another tab it asks and follows nothing, once his press there has ended. */
export function usePontajScreen() {
  // The function is only handed over here. latestFacts is declared further down, so calling it
  // before the first render has got that far would throw.
  const [actions] = useState(() => new PontajActions(() => latestFacts.current));
  const acting = useStore(actions.store);
  const isFocused = useIsScreenFocused();
  // A check-in under way or an open picker keeps the sources alive after he changes tabs, so that
  // the action does not go on with facts that have stopped moving.
  const isFollowed = isFocused || acting.isCheckingIn || acting.isPickerOpen;
  const enabled = { enabled: isFollowed };
  const { companyId, workerId } = useSessionOwner();
  const owner = { companyId, workerId };
  // Only an explicit false counts as missing consent; a value that is not known yet does not.
  const hasNoConsent = useAuthStore((session) => session.hasTrackingConsent === false);
  const isConsentRefused = useAuthStore((session) => session.trackingConsentAccepted === false);
  const isConsentMissing = hasNoConsent || isConsentRefused;
  const reducedMotion = useReducedMotion() || shouldDisableShellAnimatedTransitions();
  // The older store has no say where the ledger records.
  const isReadOnly = useReadOnlyMode() && !isOfflineV2Enabled();
  const config = usePontajConfig(enabled) ?? pontajModeService.getConfig();
  const { timeEntries, localHistory: history, officialDisplay } = useOfflineTimeEntries({ workerId, ...enabled });
  const office = useOfficeAccount(useMobileSessionBootstrap(enabled), officialDisplay);
  const truth = useAttendanceDisplayTruth(history.displaySnapshot, office, { ...enabled, olderRows: timeEntries });
  // The office's own row of the running visit, matched by its id; undefined when there is no
  // account, no running visit or no such row.
  const told = office.account?.myTimeEntries.find(({ _id }) => _id === truth.activeSession?.localEntryId);
  const { count: refusals } = useStore(refusedCopies);
  // A newly refused copy changes refusals, which makes the tracking try once more to take over the
  // visit that it had to leave alone.
  const tracking = useTimeTracking({ visible: isFollowed, told, again: refusals });
  const { projects, geofencedProjects, manualAttendanceScope, state: sitesState } = useOfflineProjects(enabled);
  const native = useNativeDisplay(isFollowed, owner);
  const { watch, sites } = native;
  const candidates = useMemo(
    () => filterProjectsByNativeSiteCache(geofencedProjects, sites),
    [geofencedProjects, sites],
  );

  const mode = config.mode ?? 'manual';
  // This is the merged truth, which may come from the office alone. tracking.isCheckedIn is the
  // phone's own state, and the two can differ for a while: after a kiosk arrival the first can be
  // true and the second still false.
  const { isCheckedIn } = truth;
  const isRecovering = !tracking.hasHydratedSession;
  // The receipt of a departure covers the page.
  const isActing = acting.isCheckingIn || acting.isCheckingOut || acting.receipt !== null;
  const isStopReady = !isRecovering && tracking.isCheckedIn;
  // Until the copy of his old phone is here, this one takes over no visit that only the office has, and can end none.
  const stuckOwner = isCheckedIn && !isStopReady && companyId && workerId ? { companyId, workerId } : null;
  // Without a ledger, or with nobody stuck, the answer is false.
  const readWaiting = async () => {
    const ledger = await openOfflineV2Database();
    return ledger !== null && stuckOwner !== null && isWaitingForCopy(ledger, stuckOwner);
  };
  // The owner is passed as text because stuckOwner is a new object at each render. Coming back to
  // the tab or another refusal changes the second text, and so asks for a new reading.
  const waiting = useRead(stuckOwner && JSON.stringify(stuckOwner), readWaiting, { again: `${isFocused} ${refusals}` });
  // History that is not available holds nothing up. Where it is available it must be enabled and
  // ready, so a failed reading counts as not ready.
  const isHistoryReady = !history.available || (history.enabled && history.state === 'ready');
  // A failed history ends the loading state, or the page would wait for good. Starting stays
  // closed all the same: with state 'error' this part is false, but isHistoryReady is false too,
  // and canStart needs it.
  const isStartUnread =
    isRecovering ||
    (!isHistoryReady && history.state !== 'error') ||
    (manualAttendanceScope === null && sitesState === 'loading');
  const configState = configReadState(config, useAuthStore(hasUsableSession));
  const view = derivePontajView({
    ...native,
    owner,
    config,
    configState,
    isStartUnread,
    mode,
    truth,
    candidates,
    isRecovering,
    isHistoryReady,
    isConsentMissing,
  });

  // What the actions and the rescue decision go by. New facts for an action belong here, since
  // PontajActions sees nothing else of this hook.
  const facts: ActionFacts = {
    owner,
    tracking,
    isCheckedIn,
    runningSince: truth.runningSince,
    hasFinished: view.hasFinished,
    recordsAlone: view.status.startsAlone || view.isBackedUp,
    isLookedFor: view.placeholderKind === 'searching',
    lacksPermission: view.placeholderKind === 'permission' && !isConsentMissing && checksInByHand(),
    isHistoryReady,
    isReadOnly,
    candidates,
    assignmentScope: manualAttendanceScope,
    // Reads the store at the moment of the call, so an action that has just awaited askCore gets
    // the new position and not the one that was drawn.
    readFix: () => getNativeUiEligibility(watch.store.getState(), owner).fix,
    askCore: () => watch.refresh(),
  };
  // Decided from this render's facts, so that the label of the button agrees with what is on the
  // screen.
  const isRescueAllowed = getManualRescueDecision(facts).allowed;
  const latestFacts = useLatest(facts);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a position does not outlive the hours in which it was shown
  useEffect(actions.forgetLastFix, [native.scopeKey]);
  // A kiosk or the core may record his arrival while the picker is open; leaving it there would
  // offer a second arrival.
  useEffect(() => {
    if (isCheckedIn) actions.closePicker();
  }, [actions, isCheckedIn]);

  // Status and position are read apart: when the one changes, the other does not wait for its next reading.
  const { pendingCheckIn, pendingCheckOut } = view.status;
  // The four flags become one text, such as 'true,false,true,false', which is compared by value. A
  // pending record replaced by another of its kind leaves it as it is, while its coming or going
  // asks the core at once.
  const phase = [view.automatic.isAutoMode, isCheckedIn, pendingCheckIn !== null, pendingCheckOut !== null].join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is the change that counts
  useEffect(() => void watch.refresh(), [watch, phase]);
  // Runs when the session has been restored, not at each render; a worker who wants reduced motion
  // gets no such feedback.
  useEffect(() => {
    if (!isRecovering && !reducedMotion) feedback('navigate');
  }, [isRecovering, reducedMotion]);

  // Two separate guards: a refresh under way does not block the camera, nor the camera a refresh.
  const photo = useOneAtATime();
  const { isBusy: isRefreshing, run } = useOneAtATime();
  // A failed refresh is swallowed, so that the busy state ends as it does after a good one.
  const refresh = () => {
    haptics.impact('light');
    return run(() => tracking.refreshEntries().catch(() => undefined));
  };

  // Later keys replace those spread before them. The isStopReady given out is stricter than the
  // one above: it is also false during a check-in. canStart closes for longer, through a check-in,
  // a check-out and the receipt that follows.
  return {
    ...facts,
    ...acting,
    ...useMapStatus(view.status, isFocused),
    view,
    scheduleState: isStartUnread ? ('loading' as const) : configState,
    actions,
    /** The camera answers a second tap at once, as if he had closed it. */
    photoCheckIn: () => photo.run(actions.handlePhotoCheckIn),
    isTakingPhoto: photo.isBusy,
    mode,
    tracking,
    history,
    projects,
    session: truth.activeSession,
    visits: truth.visits,
    /** Of a night shift, the day on which it began. */
    dayKey: truth.dayKey,
    isForgotten: truth.isForgotten,
    isInReview: truth.isInReview,
    isRecovering,
    isFocused,
    isMoving: isFocused && !reducedMotion,
    canSelfClock: resolveManualSelfCheckPolicy(config).canSelfClock,
    isRescueAllowed,
    rescueLabel: isRescueAllowed ? 'Pontează manual' : 'Cere ajutor pentru pontaj',
    canStart: !isActing && !isReadOnly && !isRecovering && isHistoryReady && !isCheckedIn,
    isStopReady: isStopReady && !acting.isCheckingIn,
    isWaitingForCopy: waiting.answer === true,
    availableProject: findAvailableProject(acting.lastFix, candidates),
    isRefreshing,
    refresh,
  };
}
