/*
 * Shows one of two faces for recording an activity: a start button with a hint, or a card with the
 * elapsed time, the windows collected so far and a stop button. Which one appears follows
 * isRecording from the calibration object, which also owns the timer and the counts, so nothing is
 * lost when the faces swap.
 */
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { formatElapsed } from './calibrationRules';
import type { Calibration } from './useCalibration';

export function RecordingControl({ calibration }: { calibration: Calibration }) {
  const { copy } = useMobileCopy();
  const { isAuthorised, isRecording, activity, elapsedSeconds, windowCount } = calibration;
  // Starting needs both an activity and the authorisation, but the hint looks at the authorisation
  // alone. An authorised worker without a choice sees a disabled button and the text that says to
  // select one first.
  if (!isRecording) {
    return (
      <>
        <Button
          isDisabled={!activity || !isAuthorised}
          label={copy('Începe Înregistrarea')}
          onPress={calibration.handleStartRecording}
        />
        <FontScaleText style={[type.small, type.centred]}>
          {isAuthorised
            ? copy('Selectați activitatea, apoi apăsați "Începe". Efectuați activitatea 30-60 secunde.')
            : copy(
                'Datele de antrenare existente sunt păstrate local; nu se înregistrează și nu se trimit date noi fără autorizarea separată.',
              )}
        </FontScaleText>
      </>
    );
  }
  // The stop button has no condition, so a running recording can be ended even if the
  // authorisation has gone in the meantime.
  return (
    <View style={[layout.card, styles.card]}>
      <View style={[layout.row, styles.status]}>
        <View style={styles.dot} />
        <FontScaleText style={type.strong}>{copy('Înregistrare...')}</FontScaleText>
      </View>
      <FontScaleText style={[type.title, type.centred]}>{formatElapsed(elapsedSeconds)}</FontScaleText>
      <FontScaleText style={[type.muted, type.centred]}>{`${windowCount} ${copy('ferestre colectate')}`}</FontScaleText>
      <Button label={copy('Oprește Înregistrarea')} onPress={calibration.handleStopRecording} variant="danger" />
      <FontScaleText style={[type.small, type.centred]}>
        {copy('Efectuați activitatea selectată în mod natural')}
      </FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 10 },
  status: { justifyContent: 'center' },
  dot: { width: 12, height: 12, borderRadius: 6, backgroundColor: TONES.red.base },
});
