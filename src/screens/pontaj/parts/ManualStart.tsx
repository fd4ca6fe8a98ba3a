/*
 * Draws the round check-in button, one line of hint below it and, when the last position fix is
 * weak, a second button for a check-in with a photo. All of it is derived from the `screen` object
 * on each render: `canStart` gates the round button, `isCheckingIn` puts a spinner in place of the
 * play icon, and both press handlers belong to `screen`.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { type } from '@/components/pageStyles';
import { ScalePressable } from '@/components/pontaj/ScalePressable';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { WEAK_ACCURACY_M } from '../state/actions';
import type { PontajScreenState } from '../state/usePontajScreen';

/**
 * Exported because `ReadyCard` puts the same sentence into its spoken summary, so both places give
 * one reason for the disabled buttons.
 */
export const RECOVERING_HINT =
  'Așteptăm confirmarea din memoria telefonului și motorul nativ înainte să activăm butoanele.';

/**
 * The order of the tests is the priority: a running check-in hides the recovery, and either of
 * them hides what the mode would say.
 */
function hintOf({ isCheckingIn, isRecovering, mode, view }: PontajScreenState): string {
  if (isCheckingIn) return 'Se încarcă...';
  if (isRecovering) return 'Verificăm pontajul salvat pe telefon';
  if (mode === 'supervisor_approval') return 'Pontaj cu aprobare responsabil';
  return view.isBackedUp ? 'Check-in manual (backup automat activ)' : 'Apasă pentru check-in';
}

export function ManualStart({ screen }: { screen: PontajScreenState }) {
  const { copy } = useMobileCopy();
  const { actions, canStart, isRecovering, isCheckingIn } = screen;
  // A missing fix counts as 0 m, so it offers no photo. The comparison is strict as well: a fix of
  // exactly `WEAK_ACCURACY_M` doesn't bring up the button.
  const offersPhoto =
    !isRecovering && !screen.tracking.isCheckedIn && (screen.lastFix?.accuracyM ?? 0) > WEAK_ACCURACY_M;
  // The button is dimmed when it can't start, except during a check-in, so that the spinner keeps
  // its full strength. `handleCheckIn` is wrapped because it takes options, and nothing that the
  // pressable passes on may be taken for them.
  return (
    <View style={styles.start}>
      <ScalePressable
        accessibilityHint={copy(isRecovering ? RECOVERING_HINT : 'Apasă dublu pentru a te ponta la intrare')}
        accessibilityLabel={copy(isRecovering ? 'Recuperăm starea' : 'Incepe pontajul')}
        accessibilityRole="button"
        disabled={!canStart}
        onPress={() => actions.handleCheckIn()}
        reducedMotion={!screen.isMoving}
        style={[styles.button, !canStart && !isCheckingIn && styles.waiting]}
        testID="check-in-btn"
      >
        {isCheckingIn ? (
          <ActivityIndicator color={GN_ACCENTS.onLime} size="large" />
        ) : (
          <View style={styles.play}>
            <Icon name="play" size={42} color={GN_ACCENTS.onLime} />
          </View>
        )}
      </ScalePressable>
      <FontScaleText style={[type.small, type.centred]}>{copy(hintOf(screen))}</FontScaleText>
      {offersPhoto && (
        <Button
          icon="camera-outline"
          label={copy('Check-in manual (fara GPS)')}
          isBusy={screen.isTakingPhoto}
          onPress={screen.photoCheckIn}
          variant="secondary"
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  start: { alignItems: 'center', gap: 10 },
  button: {
    width: 100,
    height: 100,
    borderRadius: 50,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: GN_ACCENTS.lime,
  },
  waiting: { opacity: 0.5 },
  // A triangle looks centred a little to the right.
  play: { marginLeft: 6 },
});
