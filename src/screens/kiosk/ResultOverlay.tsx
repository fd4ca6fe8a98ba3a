import { StyleSheet, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { KioskAuthResult } from '@/services/kiosk/types';
import { TONES } from '@/theme/ink';
import { formatHoursWorked, kioskErrorText } from './rules';
import { IS_WIDE, kioskStyles } from './styles';

export function ResultOverlay({ result }: { result: KioskAuthResult }) {
  const { copy } = useMobileCopy();
  const { success, isCheckOut, worker, hoursWorked = 0, error } = result;
  const tone = success ? TONES.green : TONES.red;
  const title = isCheckOut ? 'Check-out reușit!' : 'Check-in reușit!';
  const line = [type.heading, type.centred, kioskStyles.large];
  return (
    <View
      testID="kiosk-result"
      accessibilityRole="alert"
      accessibilityLiveRegion="assertive"
      style={[StyleSheet.absoluteFill, layout.centre, styles.overlay, { backgroundColor: tone.tint }]}
    >
      <Icon name={success ? 'checkmark-circle' : 'close-circle'} size={IS_WIDE ? 180 : 128} color={tone.base} />
      <CopyText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, type.centred, { color: tone.base }]}>
        {success ? title : 'Eroare'}
      </CopyText>
      {worker && (
        <FontScaleText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, type.centred]}>
          {worker.name}
        </FontScaleText>
      )}
      {isCheckOut && (
        <FontScaleText style={line}>
          {copy('Ai lucrat {{hours}}', { hours: formatHoursWorked(hoursWorked) })}
        </FontScaleText>
      )}
      {!success && <FontScaleText style={line}>{kioskErrorText(error)}</FontScaleText>}
    </View>
  );
}

const styles = StyleSheet.create({ overlay: { gap: 12, padding: 32 } });
