import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { TapShield } from '@/components/TapShield';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { KioskAuthResult } from '@/services/kiosk/types';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { formatWorkerTime } from '@/utils/workerDate';
import { kioskErrorText } from './rules';
import { IS_WIDE, kioskStyles } from './styles';
import type { ChosenWorker } from './useTerminal';

interface ResultOverlayProps {
  result: KioskAuthResult;
  arrivedAt: number | undefined;
  onLeave(worker: ChosenWorker): void;
  onReturn(worker: ChosenWorker): void;
  /** At work, or away from it. */
  onStay(): void;
}

/** Coming, leaving and failing are told apart from where the next worker waits, by colour and sign. */
const LOOKS = {
  arrival: { tone: TONES.green, icon: 'enter-outline', title: 'Check-in reușit!' },
  departure: { tone: TONES.amber, icon: 'exit-outline', title: 'Check-out reușit!' },
  doubt: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Vii sau pleci?' },
  question: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Pleci deja?' },
  return: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Te-ai întors la lucru?' },
  failure: { tone: TONES.red, icon: 'close-circle', title: 'Eroare' },
} as const;

export function ResultOverlay({ result, arrivedAt, onLeave, onReturn, onStay }: ResultOverlayProps) {
  const { copy } = useMobileCopy();
  const { worker, hoursWorked = 0, error, leavesSoonAfter, returnsSoonAfter } = result;
  const kind = kindOf(result);
  const { tone, icon, title } = LOOKS[kind];
  const line = [type.heading, type.centred, kioskStyles.large, styles.ink];
  return (
    <View
      testID="kiosk-result"
      accessibilityRole="alert"
      accessibilityLiveRegion="assertive"
      style={[StyleSheet.absoluteFill, layout.centre, styles.overlay, { backgroundColor: tone.base }]}
    >
      <Icon name={icon} size={IS_WIDE ? 180 : 128} color={GN_ACCENTS.onLime} />
      <CopyText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, type.centred, styles.ink]}>
        {title}
      </CopyText>
      {worker && (
        <FontScaleText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, type.centred, styles.ink]}>
          {worker.name}
        </FontScaleText>
      )}
      {kind === 'arrival' && arrivedAt !== undefined && (
        <FontScaleText style={line}>{copy('de la {{time}}', { time: formatWorkerTime(arrivedAt) })}</FontScaleText>
      )}
      {kind === 'departure' && (
        <FontScaleText style={line}>
          {copy('Ai lucrat {{hours}}', { hours: formatHoursMinutes(hoursWorked) })}
        </FontScaleText>
      )}
      {kind === 'failure' && <FontScaleText style={line}>{kioskErrorText(error)}</FontScaleText>}
      {kind === 'doubt' && (
        <FontScaleText style={line}>{copy('Ultima ta tură a rămas fără plecare. Biroul îi trece ora.')}</FontScaleText>
      )}
      {worker && leavesSoonAfter !== undefined && (
        <>
          <FontScaleText style={line}>
            {copy('Ești pontat de la {{time}}.', { time: formatWorkerTime(leavesSoonAfter) })}
          </FontScaleText>
          <Button label={copy('Rămân la lucru')} size="lg" onPress={onStay} />
          <Button label={copy('Plec acum')} size="lg" variant="secondary" onPress={() => onLeave(worker)} />
        </>
      )}
      {worker && returnsSoonAfter !== undefined && (
        <>
          <FontScaleText style={line}>
            {copy('Ai plecat la {{time}}.', { time: formatWorkerTime(returnsSoonAfter) })}
          </FontScaleText>
          <Button label={copy('Nu, am plecat')} size="lg" onPress={onStay} />
          <Button label={copy('Da, lucrez din nou')} size="lg" variant="secondary" onPress={() => onReturn(worker)} />
        </>
      )}
      <TapShield />
    </View>
  );
}

function kindOf(result: KioskAuthResult): keyof typeof LOOKS {
  const { success, isCheckOut, leavesSoonAfter, returnsSoonAfter, isLastLeftToOffice } = result;
  if (isLastLeftToOffice) return 'doubt';
  if (leavesSoonAfter !== undefined) return 'question';
  if (returnsSoonAfter !== undefined) return 'return';
  if (!success) return 'failure';
  return isCheckOut ? 'departure' : 'arrival';
}

const styles = StyleSheet.create({ overlay: { gap: 12, padding: 32 }, ink: { color: GN_ACCENTS.onLime } });
