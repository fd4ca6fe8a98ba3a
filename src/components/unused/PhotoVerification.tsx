/*
 * Takes a selfie for a check-in, stores it and hands its path to the caller after confirmation.
 * Two pieces of state choose the screen: no permission shows a request page, permission without a
 * photo shows the viewfinder, and a photo shows the confirmation. The viewfinder moves the picture
 * out of the cache before it reports the new path, and that report is what switches the screen.
 * Retaking sets the photo back to null and so returns to the viewfinder.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { ActivityIndicator, Dimensions, Image, ScrollView, StyleSheet, View } from 'react-native';
import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { haptics } from '#platform/haptics';
import { permissions } from '#platform/permissions';
import { useFileAddress } from '@/hooks/useFileAddress';
import { useMobileCopy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { COLORS, colors } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { phoneTime } from '@/utils/time';
import { Icon, type IconName } from '../Icon';
import { Pressable } from '../Pressable';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';

/**
 * Also serves as a marker: Viewfinder translates the skip label only when it equals this text and
 * shows a caller's own wording as it is.
 */
const SKIP = 'Sari peste';

interface PhotoVerificationProps {
  /** Gets the place of the stored photo when the worker confirms it; whoever takes it also removes it. */
  onCapture: (uri: string) => void;
  onCancel: () => void;
  /**
   * Hides the skip choice even when `onSkip` is given, and shows a notice that the photo is
   * mandatory.
   */
  required?: boolean;
  skipText?: string;
  onSkip?: () => void;
}

/** A selfie that confirms who checks in. */
export function PhotoVerification({ onCapture, onCancel, ...choices }: PhotoVerificationProps) {
  const { copy } = useMobileCopy();
  // Starts as false, so the request page stands until the first lookup is done, even for a worker
  // who has already agreed.
  const [isAllowed, setAllowed] = useState(false);
  const [photo, setPhoto] = useState<string | null>(null);
  // Called above the early returns, while `photo` may still be null, because the order of hooks
  // must not depend on which page is shown.
  const photoAddress = useFileAddress(photo);

  // Leaves a rejection to its caller: the button swallows it, the state stays as it was and the
  // worker can press again.
  const ask = async () => setAllowed((await permissions.request('camera')).status === 'granted');
  useEffect(() => {
    const askOnce = async () => {
      // A failed lookup counts as undetermined, so the permission is still requested instead of
      // the flow ending here.
      const { status } = await permissions.get('camera').catch(() => ({ status: 'undetermined' }));
      // The request is made only when the lookup did not already say granted, since `||` stops at
      // the first true side.
      setAllowed(status === 'granted' || (await permissions.request('camera')).status === 'granted');
    };
    // If the request itself fails, `isAllowed` stays false and the page with its button remains as
    // the way to try again.
    askOnce().catch(() => undefined);
  }, []);

  if (!isAllowed) {
    return (
      <Page
        title={copy('Acces cameră necesar')}
        subtitle={copy(
          'Pentru verificarea prezenței avem nevoie de acces la cameră pentru a face o selfie rapidă la check-in.',
        )}
        badge={
          <View style={styles.badge}>
            <Icon name="camera" size={36} color={colors.amber[500]} />
          </View>
        }
      >
        <View style={styles.column}>
          <Choice
            color={COLORS.yellow}
            label={copy('Permite accesul')}
            onPress={() => void ask().catch(() => undefined)}
          />
          <Choice label={copy('Anulează')} onPress={onCancel} />
        </View>
      </Page>
    );
  }
  // Storing a path through `setPhoto` unmounts the viewfinder. After a retake it is mounted
  // afresh, so it starts again with the front camera.
  if (photo === null) return <Viewfinder {...choices} onCancel={onCancel} onPhoto={setPhoto} />;
  return (
    <Page title={copy('Verificare foto')} subtitle={copy('Confirmă că fotografia e clară')}>
      <View style={styles.square}>
        <Image source={{ uri: photoAddress }} style={StyleSheet.absoluteFill} />
        <View style={[styles.guide, { borderColor: colors.emerald[400] }]} />
      </View>
      <View style={styles.row}>
        <Choice
          color={INK_SURFACES.surface}
          icon="refresh"
          label={copy('REFĂ')}
          onPress={() => {
            haptics.impact('light');
            setPhoto(null);
          }}
        />
        <Choice
          color={colors.emerald[500]}
          icon="checkmark"
          label={copy('CONFIRMĂ')}
          onPress={() => {
            haptics.impact('medium');
            // The check above has ruled out null. The photo is not cleared here, so this page
            // stays until the parent takes it down.
            onCapture(photo);
          }}
        />
      </View>
    </Page>
  );
}

/**
 * Reports through `onPhoto` in place of `onCapture`, because at this stage the worker has not
 * confirmed anything.
 */
interface ViewfinderProps extends Omit<PhotoVerificationProps, 'onCapture'> {
  onPhoto: (uri: string) => void;
}

function Viewfinder({ onPhoto, onCancel, required = false, skipText = SKIP, onSkip }: ViewfinderProps) {
  const { copy } = useMobileCopy();
  const [side, setSide] = useState<'front' | 'back'>('front');
  const [isBusy, setBusy] = useState(false);

  // Takes the picture, stores it and only then reports it. An error in any of these steps ends in
  // the same alert, and the viewfinder stays open for another attempt.
  const capture = async () => {
    // Disables the shutter button until `finally`, so a second press cannot start another capture
    // while one is running.
    setBusy(true);
    haptics.impact('heavy');
    try {
      const taken = await camera.takePhoto({ quality: 0.7, side });
      // No picture is not an error: there is no alert and no success signal, and `finally` still
      // frees the button.
      if (!taken) return;
      // The move has to finish first, so that the state only ever holds a path where the file
      // already lies. If it fails, `onPhoto` is not called.
      onPhoto(await keepPhoto(taken.uri));
      haptics.notification('success');
    } catch (error) {
      console.error('Photo capture error:', error);
      haptics.notification('error');
      void alertService.show({
        title: copy('Eroare la captură'),
        message: copy('Nu am putut face fotografia. Încearcă din nou.'),
      });
    } finally {
      setBusy(false);
    }
  };

  return (
    <Page title={copy('Selfie verificare')} subtitle={copy('Poziționează fața în cadru și apasă butonul')}>
      <View style={styles.square}>
        <View style={styles.guide}>
          <Icon name="person-outline" size={72} color={INK_SURFACES.textMuted} />
        </View>
        <FontScaleText style={styles.guideText}>{copy('Poziționează fața aici')}</FontScaleText>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={copy('Schimbă camera')}
          onPress={() => {
            haptics.impact('light');
            // The side is only a setting for the next `takePhoto`; switching it takes no picture.
            setSide(side === 'front' ? 'back' : 'front');
          }}
          style={styles.flip}
        >
          <Icon name="camera-reverse-outline" size={24} color={INK_SURFACES.text} />
        </Pressable>
      </View>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={copy('Fă fotografia')}
        disabled={isBusy}
        onPress={capture}
        style={[styles.capture, isBusy && styles.busy]}
      >
        {isBusy ? (
          <ActivityIndicator size="large" color={INK_SURFACES.text} />
        ) : (
          <Icon name="camera" size={32} color={INK_SURFACES.text} />
        )}
      </Pressable>
      <View style={styles.row}>
        <Choice icon="close" label={copy('Anulează')} onPress={onCancel} />
        {!required && !!onSkip && (
          <Choice
            labelColor={COLORS.yellow}
            label={skipText === SKIP ? copy(SKIP) : skipText}
            onPress={() => {
              haptics.impact('light');
              onSkip();
            }}
          />
        )}
      </View>
      {required && (
        <View style={styles.warning}>
          <Icon name="warning-outline" size={18} color={TONES.amber.base} />
          <FontScaleText style={styles.warningText}>{copy('Verificarea foto este obligatorie')}</FontScaleText>
        </View>
      )}
    </Page>
  );
}

/** The camera's own picture lies in the cache, which the phone empties when it likes. */
async function keepPhoto(uri: string): Promise<string> {
  // Nothing is put between the directory and "photos/", so the directory has to end in a slash. A
  // missing directory leaves just the relative "photos/".
  const folder = `${files.documentsDirectory() ?? ''}photos/`;
  // The clock reading sets one capture apart from the next: a reading of 1000 gives
  // checkin_1000.jpg.
  const kept = `${folder}checkin_${phoneTime.now()}.jpg`;
  // A failure is ignored because the folder may already be there. If it is truly unusable, the
  // move below fails and capture reports that.
  await files.makeDirectory(folder).catch(() => undefined);
  // A move and not a copy, so the picture no longer lies at the camera's address afterwards.
  await files.move(uri, kept);
  return kept;
}

interface PageProps {
  /** Above the title. */
  badge?: ReactNode;
  title: string;
  subtitle: string;
  children: ReactNode;
}

/**
 * The content grows to at least the height of the page, which centres short content, and scrolls
 * once it is taller, as with large text.
 */
function Page({ badge, title, subtitle, children }: PageProps) {
  return (
    <ScrollView style={styles.page} contentContainerStyle={styles.content}>
      {badge}
      <FontScaleText accessibilityRole="header" style={styles.title}>
        {title}
      </FontScaleText>
      <FontScaleText style={styles.subtitle}>{subtitle}</FontScaleText>
      {children}
    </ScrollView>
  );
}

interface ChoiceProps {
  label: string;
  onPress: () => void;
  icon?: IconName;
  /** Of the button; a plain one has none. */
  color?: string;
  labelColor?: string;
}

function Choice({ label, onPress, icon, color, labelColor = INK_SURFACES.text }: ChoiceProps) {
  // A filled button gets the page background as its text colour, so `labelColor` counts only for a
  // plain or surface-coloured one. The emerald confirm button therefore ignores it, the retake
  // button on the surface colour uses its default, and the skip choice without a fill shows its
  // yellow.
  const shown = color && color !== INK_SURFACES.surface ? INK_SURFACES.pageBg : labelColor;
  return (
    <Pressable
      accessibilityRole="button"
      onPress={onPress}
      style={({ pressed }) => [styles.choice, { backgroundColor: color }, pressed && styles.pressed]}
    >
      {icon && <Icon name={icon} size={20} color={shown} />}
      <FontScaleText style={[styles.choiceLabel, { color: shown }]}>{label}</FontScaleText>
    </Pressable>
  );
}

export default PhotoVerification;

/**
 * Read once while the module loads. A window 390 wide gives a square of 310 and in it a guide of
 * 186 by 217 with a radius of 93, half its width, so that its ends are fully round.
 */
const SQUARE = Dimensions.get('window').width - 80;

const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: INK_SURFACES.surfaceRaised },
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: 16, padding: 24 },
  title: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 22, color: INK_SURFACES.text, textAlign: 'center' },
  subtitle: { ...type.muted, fontSize: 15, lineHeight: 22, textAlign: 'center' },
  badge: {
    width: 88,
    height: 88,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 44,
    backgroundColor: colors.amber[100],
  },
  square: {
    width: SQUARE,
    height: SQUARE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 24,
    backgroundColor: INK_SURFACES.pageBg,
    overflow: 'hidden',
  },
  guide: {
    width: 0.6 * SQUARE,
    height: 0.7 * SQUARE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 0.3 * SQUARE,
    borderWidth: 2,
    borderColor: withOpacity(INK_SURFACES.text, 0.4),
  },
  guideText: { fontFamily: FONTS.regular, fontSize: 14, color: INK_SURFACES.textMuted, marginTop: 8 },
  flip: {
    position: 'absolute',
    top: 12,
    right: 12,
    width: 48,
    height: 48,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 24,
    backgroundColor: withOpacity(GN_ACCENTS.ink, 0.5),
  },
  capture: {
    width: 80,
    height: 80,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 40,
    borderWidth: 4,
    borderColor: COLORS.yellow,
    backgroundColor: INK_SURFACES.surface,
  },
  busy: { opacity: 0.6 },
  row: { alignSelf: 'stretch', flexDirection: 'row', gap: 12 },
  column: { alignSelf: 'stretch', gap: 12 },
  choice: {
    flexGrow: 1,
    flexShrink: 1,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 8,
    minHeight: 60,
    paddingHorizontal: 16,
    borderRadius: 20,
  },
  choiceLabel: { flexShrink: 1, fontFamily: FONTS.bold, fontWeight: '700', fontSize: 15, textAlign: 'center' },
  pressed: { opacity: 0.8 },
  warning: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    paddingHorizontal: 14,
    paddingVertical: 8,
    borderRadius: 12,
    backgroundColor: withOpacity(TONES.amber.base, 0.15),
  },
  warningText: { flexShrink: 1, fontFamily: FONTS.medium, fontSize: 14, color: TONES.amber.base },
});
