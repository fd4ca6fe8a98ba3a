/*
 * Keeps the state of the calibration screen and turns its presses into calls to the calibration
 * store. The current session is held as the store returned it, and the recording flag, the elapsed
 * time and the window count are derived from it. The statistics are a copy, so they are read again
 * after each action that can change them.
 */
import { useEffect, useState } from 'react';
import { haptics } from '#platform/haptics';
import { useTicking } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import {
  type CalibrationSession,
  type CalibrationStats,
  calibrationDataService as store,
} from '@/services/activity/calibrationDataService';
import { hasModelTrainingAuthorization } from '@/services/attendanceCore/sensingPrivacy';
import { alertService } from '@/services/feedback/alertService';
import type { ActivityPlacement } from '@/utils/activityVocabulary';
import { secondsSince } from '@/utils/elapsedTime';
import { phoneTime } from '@/utils/time';
import { type CalibrationMode, findActivity } from './calibrationRules';

/**
 * Follows whatever the hook returns, so the two cannot drift apart.
 */
export type Calibration = ReturnType<typeof useCalibration>;

export function useCalibration(workerId: string | null, companyId: string | null) {
  const { copy } = useMobileCopy();
  const [mode, setMode] = useState<CalibrationMode>('record');
  const [activity, setActivity] = useState<string | null>(null);
  const [placement, setPlacement] = useState<ActivityPlacement>('trouser_pocket');
  const [recording, setRecording] = useState<CalibrationSession | null>(null);
  const [stats, setStats] = useState<CalibrationStats | null>(null);
  const isAuthorised = hasModelTrainingAuthorization();
  const isRecording = recording?.isRecording === true;
  // Reads the clock only while a session runs and gives 0 otherwise.
  const elapsedSeconds = useTicking(isRecording, () =>
    recording?.isRecording ? secondsSince(recording.startTime, phoneTime.now()) : 0,
  );

  // The store must be initialized before it is told whose data it keeps, and the statistics come
  // last. The flag drops a run whose worker or company has changed meanwhile, so a late answer
  // cannot put the former worker back.
  useEffect(() => {
    let isWanted = true;
    void store.initialize().then(() => {
      if (!isWanted) return;
      if (workerId && companyId) store.setWorkerContext(workerId, companyId);
      setStats(store.getStats());
    });
    return () => {
      isWanted = false;
    };
  }, [workerId, companyId]);

  const tell = (title: string, message: string) => void alertService.show({ title, message });

  function handleStartRecording() {
    if (!isAuthorised) return;
    if (!activity)
      return tell(copy('Selectați activitatea'), copy('Alegeți ce activitate faceți înainte de a începe.'));
    haptics.vibrate([0, 100]);
    setRecording(store.startSession(activity, placement, 'certain'));
  }

  // The ended session stays in state, so its window count remains visible until the next start.
  // One that collected nothing ends without a message.
  function handleStopRecording() {
    haptics.vibrate([0, 100, 50, 100]);
    const ended = store.stopSession();
    setRecording(ended);
    setStats(store.getStats());
    if (!ended?.samplesCollected) return;
    // An activity without a label here is named by its raw key.
    const label = findActivity(ended.activity)?.label;
    const collected = { count: ended.samplesCollected, activity: label ? copy(label) : ended.activity };
    tell(
      copy('Înregistrare completă'),
      copy('Au fost colectate {{count}} ferestre senzoriale pentru "{{activity}}".', collected),
    );
  }

  async function handleCorrection(key: string) {
    if (!isAuthorised) return;
    // Without a stored sample there is neither vibration nor a new reading of the statistics.
    if (!(await store.addCorrectionSample(key, placement))) {
      return tell(copy('Eroare'), copy('Nu sunt date senzoriale disponibile. Asigurați-vă că tracking-ul este activ.'));
    }
    haptics.vibrate([0, 50]);
    setStats(store.getStats());
  }

  async function handleClearSynced() {
    const pressed = await alertService.show({
      title: copy('Ștergere date sincronizate'),
      message: copy('Sigur doriți să ștergeți toate datele deja sincronizate? Datele nesincronizate NU vor fi șterse.'),
      buttons: [copy('Anulare'), copy('Șterge')],
      destructive: true,
    });
    // The answer is the index of the button: 0 cancels, 1 deletes, and anything else deletes
    // nothing.
    if (pressed !== 1) return;
    const count = await store.clearSynced();
    const left = store.getStats();
    setStats(left);
    // Zero deleted is an error only if synced samples are still there. With 0 deleted and 0 left
    // there was nothing to do, and it is reported as done.
    if (count === 0 && left.syncedSamples > 0)
      tell(copy('Eroare'), copy('Mostrele nu au putut fi șterse. Încearcă din nou.'));
    else tell(copy('Gata'), copy('{{count}} mostre șterse.', { count }));
  }

  return {
    isAuthorised,
    mode,
    setMode,
    activity,
    setActivity,
    placement,
    setPlacement,
    isRecording,
    elapsedSeconds,
    windowCount: recording?.samplesCollected ?? 0,
    stats,
    handleStartRecording,
    handleStopRecording,
    handleCorrection,
    handleClearSynced,
  };
}
