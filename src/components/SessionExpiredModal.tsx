import { useRef } from 'react';
import { Modal, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useReducedMotion } from '../hooks/useReducedMotion';
import { useVisibleSurfaceSlot } from '../hooks/useVisibleSurfaceSlot';
import { useMobileCopy } from '../i18n';
import { useAuthStore } from '../store/authStore';
import { FONTS } from '../theme/fonts';
import { INK_SURFACES, RADII, TONES } from '../theme/ink';
import { Button } from './Button';
import { Icon } from './Icon';
import { FontScaleText } from './text';

interface SessionExpiredModalProps {
  visible: boolean;
  onDismiss: () => void;
  canDismiss?: boolean;
  /** Attendance that the server has not received. */
  criticalUnsyncedCount?: number;
}

/** Unsent attendance keeps the worker from putting the new sign-in off. */
export function canDismissSessionExpiredModal(canDismiss: boolean, criticalUnsyncedCount: number): boolean {
  return canDismiss && criticalUnsyncedCount <= 0;
}

export function SessionExpiredModal({
  visible,
  onDismiss,
  canDismiss = true,
  criticalUnsyncedCount = 0,
}: SessionExpiredModalProps) {
  const { copy } = useMobileCopy();
  const reducedMotion = useReducedMotion();
  const { top, bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const isSigningOut = useRef(false);
  useVisibleSurfaceSlot('dialog', 'session_expired_modal', visible ? 'session_expired' : null, 400);
  if (!visible) return null;

  const isDismissable = canDismissSessionExpiredModal(canDismiss, criticalUnsyncedCount);
  const signInAgain = async () => {
    if (isSigningOut.current) return;
    isSigningOut.current = true;
    // The dialog has promised to send what waits on the phone after the next sign-in.
    await useAuthStore.getState().logout({ keepLocalData: true });
    isSigningOut.current = false;
    onDismiss();
  };

  return (
    <Modal
      visible
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType={reducedMotion ? 'none' : 'fade'}
      onRequestClose={isDismissable ? onDismiss : undefined}
    >
      <View style={[styles.window, { paddingTop: top + 20, paddingBottom: bottom + 20 }]}>
        <View accessibilityViewIsModal style={[styles.card, { maxHeight: Math.max(48, height - top - bottom - 40) }]}>
          <ScrollView contentContainerStyle={styles.content}>
            <View style={styles.disc}>
              <Icon name="alert-circle-outline" size={34} color={TONES.amber.base} />
            </View>
            <FontScaleText accessibilityRole="header" style={styles.title}>
              {copy('Sesiune expirată')}
            </FontScaleText>
            <FontScaleText style={styles.message}>
              {copy(
                'Sesiunea ta a expirat. Autentifică-te din nou pentru a trimite datele păstrate pe telefon. Ele nu sunt încă confirmate de server.',
              )}
            </FontScaleText>
            {!canDismiss && (
              <FontScaleText style={[styles.message, styles.warning]}>
                {copy('Ai {{count}} pontaje critice nesincronizate. Reautentificarea este obligatorie.', {
                  count: criticalUnsyncedCount,
                })}
              </FontScaleText>
            )}
            <View style={styles.buttons}>
              <Button
                variant="secondary"
                label={copy('Mai târziu')}
                isDisabled={!isDismissable}
                onPress={onDismiss}
                style={styles.button}
              />
              <Button label={copy('Autentificare')} onPress={signInAgain} style={[styles.button, styles.emphasised]} />
            </View>
          </ScrollView>
        </View>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  window: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: 20,
    backgroundColor: INK_SURFACES.scrim,
  },
  card: {
    width: '100%',
    maxWidth: 420,
    borderRadius: RADII.card,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
    overflow: 'hidden',
  },
  content: { alignItems: 'center', padding: 24 },
  disc: {
    width: 64,
    height: 64,
    borderRadius: 32,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
    marginBottom: 16,
  },
  title: {
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 21,
    lineHeight: 28,
    color: INK_SURFACES.text,
    textAlign: 'center',
  },
  message: {
    fontFamily: FONTS.regular,
    fontSize: 16,
    lineHeight: 24,
    color: INK_SURFACES.textMuted,
    textAlign: 'center',
    marginTop: 10,
  },
  warning: { color: TONES.amber.base },
  buttons: { flexDirection: 'row', alignSelf: 'stretch', gap: 10, marginTop: 24 },
  button: { flex: 1, paddingHorizontal: 12 },
  emphasised: { backgroundColor: INK_SURFACES.text, borderColor: INK_SURFACES.text },
});
