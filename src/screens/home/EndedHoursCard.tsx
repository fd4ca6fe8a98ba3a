import { useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { useStore } from 'zustand';
import { Button } from '@/components/Button';
import { look } from '@/components/hours/look';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useMobileCopy } from '@/i18n';
import {
  getAttendanceSensingEligibility,
  subscribeAttendanceSensingPrivacy,
} from '@/services/attendanceCore/sensingPrivacy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledDutyStop } from '@/services/autoTracking/scheduleTimerService/timerState';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { captureSession } from '@/store/signedIn';
import { tellBackAtWork } from '../pontaj/state/alerts';

/**
 * His schedule has ended his visit, and not he himself: had the phone seen him leave, nothing would have been left to end.
 * Until the published hours are over it can record him again.
 */
function isLeftAtWork(endedAt: number): boolean {
  const stop = pontajModeService.getConfig().privacyDutyStop;
  const isOfSchedule = stop !== null && 'stoppedAt' in stop && stop.stoppedAt === endedAt;
  return isOfSchedule && getAttendanceSensingEligibility().reason === 'duty_stopped';
}

async function resume(): Promise<void> {
  const { companyId, workerId } = captureSession();
  await timeTrackingService.clearExplicitDutyStop(companyId, workerId);
  tellBackAtWork();
}

/** Whoever is relieved late opens the application because it has asked him to, and would work on unrecorded. */
export function EndedHoursCard() {
  const { copy } = useMobileCopy();
  const { at = 0 } = useStore(scheduledDutyStop);
  useMinuteClock(at > 0);
  const isShown = useSyncExternalStore(subscribeAttendanceSensingPrivacy, () => isLeftAtWork(at));
  const { isBusy, run } = useOneAtATime();
  if (!isShown) return null;
  return (
    <View style={[look.card, styles.card]} testID="home-ended-hours">
      <FontScaleText style={type.body}>
        {copy('Programul tău s-a încheiat, iar telefonul nu te mai pontează. Mai lucrezi?')}
      </FontScaleText>
      <Button isDisabled={isBusy} label={copy('Reiau munca')} onPress={() => run(resume)} />
    </View>
  );
}

const styles = StyleSheet.create({ card: { gap: 12, padding: 16 } });
