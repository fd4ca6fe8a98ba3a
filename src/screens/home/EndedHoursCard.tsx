import { useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { look } from '@/components/hours/look';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledDutyStop } from '@/services/autoTracking/scheduleTimerService/timerState';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { captureSession } from '@/store/signedIn';
import { timers } from '@/utils/time';
import { tellBackAtWork } from '../pontaj/state/alerts';

const MINUTE_MS = 60_000;

/**
 * His schedule has ended his visit, and not he himself: had the phone seen him leave, nothing would have been left to end.
 * Until the published hours are over it can record him again.
 */
function isLeftAtWork(): boolean {
  const stop = pontajModeService.getConfig().privacyDutyStop;
  const isOfSchedule = stop !== null && 'stoppedAt' in stop && stop.stoppedAt === scheduledDutyStop.getState().at;
  return isOfSchedule && getAttendanceSensingEligibility().reason === 'duty_stopped';
}

function follow(onChange: () => void): () => void {
  const minutes = timers.setInterval(onChange, MINUTE_MS);
  const stops = [pontajModeService.onConfigChange(onChange), scheduledDutyStop.subscribe(onChange)];
  return () => {
    timers.clearInterval(minutes);
    for (const stop of stops) stop();
  };
}

async function resume(): Promise<void> {
  const { companyId, workerId } = captureSession();
  await timeTrackingService.clearExplicitDutyStop(companyId, workerId);
  tellBackAtWork();
}

/** Whoever is relieved late opens the application because it has asked him to, and would work on unrecorded. */
export function EndedHoursCard() {
  const { copy } = useMobileCopy();
  const isShown = useSyncExternalStore(follow, isLeftAtWork, isLeftAtWork);
  const [isBusy, setBusy] = useState(false);
  if (!isShown) return null;
  const press = () => {
    setBusy(true);
    void resume().finally(() => setBusy(false));
  };
  return (
    <View style={[look.card, styles.card]} testID="home-ended-hours">
      <FontScaleText style={type.body}>
        {copy('Programul tău s-a încheiat, iar telefonul nu te mai pontează. Mai lucrezi?')}
      </FontScaleText>
      <Button isDisabled={isBusy} label={copy('Reiau munca')} onPress={press} />
    </View>
  );
}

const styles = StyleSheet.create({ card: { gap: 12, padding: 16 } });
