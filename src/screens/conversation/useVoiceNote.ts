/*
 * Records a voice note and stores it for sending, with one toggle that starts and ends it. The
 * phase goes from idle to recording to saving and back, while the `running` ref holds the recorder
 * together with the capture it began with. A timer updates the seconds and ends the note at the
 * longest allowed length. Whoever takes a recording out of `running` must release its recorder:
 * finish() does so through saveRecording, the cleanup on closing through abandon.
 */
import { useEffect, useRef, useState } from 'react';
import { type AudioRecorder, audio } from '#platform/audio';
import { permissions } from '#platform/permissions';
import { useLatest } from '@/hooks/useLatest';
import { letGo } from '@/services/foundation/captures';
import { recordMobileAgentRelease1WorkerVoiceNote, VOICE_MS } from '@/services/mobileAgent/bridge';
import { timers } from '@/utils/time';
import { type Capture, storeCapture } from './capture';

/**
 * A note can run past the limit by about one such interval before the timer sees it, which is why
 * saveRecording caps the length.
 */
const STATUS_EVERY_MS = 250;
const NOT_SAVED = 'Nota vocală nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.';

interface Recording {
  recorder: AudioRecorder;
  /** As it was when the recording began: the note goes there. */
  capture: Capture;
}

async function saveRecording({ recorder, capture }: Recording): Promise<'saved' | 'too_short' | 'given_up'> {
  try {
    const durationMs = Math.min(recorder.durationMs(), VOICE_MS.longest);
    const recorded = await recorder.stop();
    await audio.setMode('playback').catch(() => undefined);
    // A recorder that returns no file counts as too short as well. A file that does exist is let
    // go, since nothing will store it.
    if (!recorded || durationMs < VOICE_MS.shortest) {
      if (recorded) await letGo(recorded);
      return 'too_short';
    }
    const { worker, destination, replyToMessageId } = capture;
    const note = { worker, durationMs, replyToMessageId, ...destination };
    const isStored = await storeCapture(recorded, { worker, failure: NOT_SAVED }, (recordingUri) =>
      recordMobileAgentRelease1WorkerVoiceNote({ ...note, recordingUri }),
    );
    return isStored ? 'saved' : 'given_up';
  } finally {
    // Runs on every way out, also when stopping or storing has thrown.
    recorder.release();
  }
}

async function abandon(recorder: AudioRecorder): Promise<void> {
  const uri = await recorder.stop().catch(() => null);
  recorder.release();
  // Neither step can make this reject, which matters because its callers do not wait for it.
  await Promise.allSettled([audio.setMode('playback'), uri && letGo(uri)]);
}

/** One press begins a note and the next one sends it. `capture` is null while none may begin. */
export function useVoiceNote(capture: Capture | null) {
  const [phase, setPhase] = useState<'idle' | 'recording' | 'saving'>('idle');
  const [seconds, setSeconds] = useState(0);
  const running = useRef<Recording | null>(null);
  // The phase stays 'idle' while the permission is asked for and the recorder is prepared; this
  // keeps a second press from starting another one.
  const isStarting = useRef(false);

  async function start(capture: Capture): Promise<void> {
    const { isCurrent, showError } = capture;
    let recorder: AudioRecorder | null = null;
    isStarting.current = true;
    showError(null);
    try {
      const { status } = await permissions.request('microphone');
      if (!isCurrent()) return;
      if (status !== 'granted') {
        return showError('Microfonul nu este permis. Activează permisiunea pentru a trimite o notă vocală.');
      }
      recorder = audio.createRecorder();
      await audio.setMode('recording');
      if (isCurrent()) await recorder.prepare();
      if (!isCurrent()) return;
      recorder.record();
      // Set only after record() has succeeded. The finally block reads it to tell a started
      // recorder from one that must be abandoned.
      running.current = { recorder, capture };
      setSeconds(0);
      setPhase('recording');
    } catch {
      showError('Microfonul nu a putut porni. Încearcă din nou după ce verifici permisiunea.');
    } finally {
      isStarting.current = false;
      if (recorder && !running.current) void abandon(recorder);
    }
  }

  /** Goes on when the screen closes: the worker has asked for the note to be sent. */
  async function finish(): Promise<void> {
    const recording = running.current;
    if (!recording) return;
    // Emptied before the first wait, so that another press, a timer tick or the closing of the
    // screen cannot take the same recording again.
    running.current = null;
    const { showError, refresh } = recording.capture;
    showError(null);
    setPhase('saving');
    try {
      const outcome = await saveRecording(recording);
      if (outcome === 'saved') await refresh();
      if (outcome === 'too_short')
        showError('Înregistrează cel puțin o secundă, apoi apasă din nou microfonul pentru a trimite.');
    } catch {
      showError(NOT_SAVED);
    }
    setPhase('idle');
  }

  const latestFinish = useLatest(finish);
  useEffect(() => {
    if (phase !== 'recording') return;
    const timer = timers.setInterval(() => {
      // Rounded down to whole seconds: 3,750 ms shows as 3.
      const durationMs = running.current?.recorder.durationMs() ?? 0;
      if (durationMs >= VOICE_MS.longest) void latestFinish.current();
      else setSeconds(Math.floor(durationMs / 1000));
    }, STATUS_EVERY_MS);
    return () => timers.clearInterval(timer);
  }, [phase, latestFinish]);

  useEffect(
    () => () => {
      // A note that finish() has taken is no longer in the ref, so closing the screen abandons
      // only one that is still being recorded.
      if (running.current) void abandon(running.current.recorder);
      running.current = null;
    },
    [],
  );

  return {
    isRecording: phase === 'recording',
    isSaving: phase === 'saving',
    seconds,
    toggle(): void {
      if (running.current) void finish();
      else if (capture && phase === 'idle' && !isStarting.current) void start(capture);
    },
  };
}
