// biome-ignore lint/style/noRestrictedImports: whoever types his PIN fast means each digit
import { Pressable as Key, StyleSheet, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { LONGEST_PIN } from '@/services/kiosk/pins';
import type { KioskWorker } from '@/services/kiosk/types';
import { GN_ACCENTS, INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { KEYS, type PinKey } from './rules';
import { IS_WIDE, kioskStyles } from './styles';
import type { ChosenWorker } from './useTerminal';

/**
 * Places from 0 to LONGEST_PIN - 1, one for each dot. The row is as long for everybody, so it does
 * not give away how many digits the chosen worker's PIN has.
 */
const DOTS = Array.from({ length: LONGEST_PIN }, (_, place) => place);

/**
 * Lists those who have a PIN, with a badge on whoever is checked in. Workers without one are left
 * out, and when nobody remains the heading says why the list is empty.
 */
export function WorkerChoice({
  workers,
  onChoose,
}: {
  /**
   * May hold the same id twice, and workers without a PIN: both are sorted out below.
   */
  workers: KioskWorker[];
  /**
   * Gets a new object with id and name alone. As isLeavingKiosk is not set, the keypad that
   * follows is the one for clocking, not for closing the kiosk.
   */
  onChoose: (worker: ChosenWorker) => void;
}) {
  // A worker with two cards is listed twice.
  const withPin = new Map(workers.filter(({ hasPin }) => hasPin).map((worker) => [worker.id, worker]));
  // The Map keeps the place of a worker's first row and the values of his last: rows with ids 1,
  // 2, 1 give two names, 1 before 2, and the third row decides the name and the badge of 1. The
  // ids are also the keys of the rows, which must not repeat.
  return (
    <View style={styles.choice}>
      <CopyText style={[type.muted, kioskStyles.large]}>
        {withPin.size > 0
          ? 'Selectați numele dvs.:'
          : 'Încă niciun nume. Apar cei cu PIN, când telefonul are internet.'}
      </CopyText>
      {[...withPin.values()].map(({ id, name, isCheckedIn }) => (
        <Pressable
          key={id}
          accessibilityRole="button"
          onPress={() => onChoose({ id, name })}
          style={({ pressed }) => [kioskStyles.row, pressed && layout.pressed]}
        >
          <FontScaleText style={[type.heading, layout.grow, kioskStyles.large]}>{name}</FontScaleText>
          {isCheckedIn && (
            <View style={[kioskStyles.badge, styles.present]}>
              <CopyText style={[type.kicker, styles.presentLabel]}>Prezent</CopyText>
            </View>
          )}
        </Pressable>
      ))}
    </View>
  );
}

interface PinPadProps {
  name: string;
  /**
   * Changes the words around the keypad; the dots and keys stay the same.
   */
  isLeavingKiosk?: boolean;
  /**
   * How many digits are typed, not which: the keypad is never given the entry itself.
   */
  digits: number;
  /**
   * Gets 'C' and '⌫' as well as the digits, so the receiver must tell erasing from typing.
   */
  onKey: (key: PinKey) => void;
  onBack: () => void;
}

/**
 * Draws the keypad and holds no state. A press goes out through onKey, and the dots change when
 * the caller comes back with a new count: with 4 digits, places 0 to 3 are filled. Filled dots
 * alone carry the testID, so a test can count them.
 */
export function PinPad({ name, isLeavingKiosk = false, digits, onKey, onBack }: PinPadProps) {
  const { copy } = useMobileCopy();
  return (
    <View>
      <TextLink
        label={copy(isLeavingKiosk ? '← Înapoi la chioșc' : '← Înapoi la lista de muncitori')}
        onPress={onBack}
      />
      {isLeavingKiosk && (
        <CopyText style={[type.muted, type.centred]}>Tastează PIN-ul ca să închizi chioșcul.</CopyText>
      )}
      <FontScaleText style={[type.heading, type.centred, kioskStyles.large]}>
        {copy('PIN pentru: {{name}}', { name })}
      </FontScaleText>
      <View style={styles.dots}>
        {DOTS.map((place) => (
          <View
            key={place}
            testID={place < digits ? 'kiosk-digit' : undefined}
            style={[styles.dot, place < digits && styles.filled]}
          />
        ))}
      </View>
      <View style={styles.keys}>
        {KEYS.map((key) => (
          <Key
            key={key}
            accessibilityRole="button"
            accessibilityLabel={key}
            onPress={() => onKey(key)}
            style={({ pressed }) => [styles.key, pressed && layout.pressed]}
          >
            {key === '⌫' ? (
              <Icon name="backspace-outline" size={IS_WIDE ? 38 : 28} color={INK_SURFACES.text} />
            ) : (
              <FontScaleText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, IS_WIDE && styles.wideKey]}>
                {key}
              </FontScaleText>
            )}
          </Key>
        ))}
      </View>
    </View>
  );
}

/**
 * The twelve keys stand three in a row: three at 30% take 90%, a fourth would need 120% and wraps.
 * At the full width of 440 that is 3 × 132 plus two gaps of 8, 412 in all, and flexGrow shares out
 * the other 28.
 */
const styles = StyleSheet.create({
  choice: { gap: 8, paddingTop: 8 },
  present: { backgroundColor: TONES.green.tint },
  presentLabel: { color: TONES.green.onTint },
  dots: { flexDirection: 'row', justifyContent: 'center', gap: 14, paddingVertical: 16 },
  dot: { width: 18, height: 18, borderRadius: 9, borderWidth: 2, borderColor: INK_SURFACES.textMuted },
  filled: { borderColor: GN_ACCENTS.lime, backgroundColor: GN_ACCENTS.lime },
  keys: { flexDirection: 'row', flexWrap: 'wrap', gap: 8, width: '100%', maxWidth: 440, alignSelf: 'center' },
  key: {
    flexBasis: '30%',
    flexGrow: 1,
    minHeight: IS_WIDE ? 84 : 60,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: RADII.badge,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  wideKey: { fontSize: 36, lineHeight: 44 },
});
