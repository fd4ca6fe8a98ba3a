/*
 * Tells the worker that the session has expired and offers to sign in again or, where allowed,
 * later. The parent decides when it is visible and hides it when onDismiss is called. Signing in
 * again first logs out through the auth store, keeping the local data, and only then calls
 * onDismiss.
 */
import { useRef } from 'react';
import { StyleSheet, View } from 'react-native';
import { useVisibleSurfaceSlot } from '@/hooks/useVisibleSurfaceSlot';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Button } from './Button';
import { DialogFrame } from './DialogFrame';
import { Heading } from './Heading';
import { IconBadge } from './list/ListRow';
import { type } from './pageStyles';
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
  // Both must agree: allowed with 0 unsent can be put off, allowed with 1 cannot.
  return canDismiss && criticalUnsyncedCount <= 0;
}

export function SessionExpiredModal({
  visible,
  onDismiss,
  canDismiss = true,
  criticalUnsyncedCount = 0,
}: SessionExpiredModalProps) {
  const { copy } = useMobileCopy();
  // A ref changes at once, so a second press sees it before the next render; state would still
  // show the old value.
  const isSigningOut = useRef(false);
  // Called before the early return, as React needs the same hooks on each render. While hidden it
  // passes null, which gives up the dialog's slot.
  useVisibleSurfaceSlot('dialog', 'session_expired_modal', visible ? 'session_expired' : null, 400);
  if (!visible) return null;

  // One answer serves both the later button and the Back key, so they cannot disagree.
  const isDismissable = canDismissSessionExpiredModal(canDismiss, criticalUnsyncedCount);
  const signInAgain = async () => {
    if (isSigningOut.current) return;
    isSigningOut.current = true;
    // The dialog has promised to send what waits on the phone after the next sign-in.
    await useAuthStore.getState().logout({ keepLocalData: true });
    // The component can stay mounted while hidden, so the button must work again the next time the
    // dialog is shown.
    isSigningOut.current = false;
    onDismiss();
  };

  const buttons = (
    <View style={styles.buttons}>
      <Button
        isHalf
        variant="secondary"
        label={copy('Mai târziu')}
        isDisabled={!isDismissable}
        onPress={onDismiss}
        style={styles.button}
      />
      <Button isHalf label={copy('Autentificare')} onPress={signInAgain} style={[styles.button, styles.emphasised]} />
    </View>
  );
  return (
    <DialogFrame onBack={isDismissable ? onDismiss : undefined} buttons={buttons}>
      <IconBadge ion="alert-circle-outline" size={64} style={styles.badge} tone="amber" />
      <Heading isCentred text={copy('Sesiune expirată')} />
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
    </DialogFrame>
  );
}

/**
 * The warning is applied after the message style, so its amber replaces the muted colour while the
 * rest of the layout stays.
 */
const styles = StyleSheet.create({
  badge: { alignSelf: 'center', marginBottom: 16, borderRadius: 32, backgroundColor: INK_SURFACES.surfaceRaised },
  message: { ...type.muted, ...type.centred, marginTop: 10 },
  warning: { color: TONES.amber.base },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: 10 },
  button: { paddingHorizontal: 12 },
  emphasised: { backgroundColor: INK_SURFACES.text, borderColor: INK_SURFACES.text },
});
