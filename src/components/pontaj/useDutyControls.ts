/*
 * Keeps the native continuation state up to date while the screen is in front, and offers the two
 * actions that change it. A refresh on focus, on a privacy change or on a core snapshot stores new
 * facts, and each render derives the prompt again from them, the published policy, the stop record
 * and the clock. Both actions share one runner, which sets the message and then reads the native
 * state again.
 */
import { useEffect, useState } from 'react';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { getAttendancePrivacyNow, subscribeAttendanceSensingPrivacy } from '@/services/attendanceCore/sensingPrivacy';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import {
  confirmAttendanceContinuation,
  getAttendanceContinuationState,
  getPublishedAttendancePolicy,
  resumeAttendanceSensing,
} from '@/services/attendanceMode/attendanceContinuationService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { type ContinuationFacts, DUTY_TEXTS, deriveAttendanceDutyPrompt } from './dutyPrompt';

/** The worker's duty as of now, and what he can say about it. Asks the core nothing while the screen is not in front. */
export function useDutyControls(active: boolean, projectId: string | undefined) {
  const isFocused = useIsScreenFocused();
  const [native, setNative] = useState<ContinuationFacts>({});
  const { isBusy, run: runAlone } = useOneAtATime();
  const [message, setMessage] = useState<string | null>(null);
  useEffect(() => {
    if (!active) setMessage(null);
  }, [active]);

  useEffect(() => {
    if (!isFocused) return;
    let isShown = true;
    const refresh = runOnceMoreWhenAsked(async () => {
      // A failed read becomes empty facts, which offer no continuation. The flag is tested again
      // after the wait, so an answer that comes once the screen is no longer in front is dropped.
      const state = isShown && (await getAttendanceContinuationState().catch(() => ({})));
      // A new record each time: the prompt also follows the clock.
      if (isShown) setNative({ ...state });
    });
    const stops = [
      subscribeAttendanceSensingPrivacy(refresh),
      attendanceCoreSnapshotCoordinator.subscribe({
        subscriberId: 'attendance-duty-controls',
        onSnapshot: () => void refresh(),
      }),
    ];
    void refresh();
    return () => {
      isShown = false;
      for (const stop of stops) stop();
    };
  }, [isFocused]);

  const run = (action: () => Promise<{ accepted?: boolean }>, whenAccepted: string) =>
    runAlone(async () => {
      setMessage(null);
      try {
        // Anything but an explicit true is reported as refused; a thrown error gets the separate
        // text about trying again.
        setMessage((await action()).accepted === true ? whenAccepted : DUTY_TEXTS.refused);
        setNative(await getAttendanceContinuationState());
      } catch {
        setMessage(DUTY_TEXTS.failed);
      }
    });

  // Policy, clock and stop record are read during render and not held in state, so their changes
  // show only at the next render.
  const prompt = deriveAttendanceDutyPrompt({
    policy: getPublishedAttendancePolicy(),
    projectId,
    active,
    now: getAttendancePrivacyNow(),
    dutyStop: pontajModeService.getConfig().privacyDutyStop,
    native,
  });
  const { rule } = prompt;
  return {
    prompt,
    native,
    isBusy,
    message,
    resume: () => run(resumeAttendanceSensing, DUTY_TEXTS.resumed),
    // Does nothing without a rule. The receipt and the duty come from the rule of this render, so
    // what is confirmed is what the prompt offered.
    confirm: () =>
      rule && run(() => confirmAttendanceContinuation(rule.ruleReceiptId, rule.dutyId), DUTY_TEXTS.confirmed),
  };
}
