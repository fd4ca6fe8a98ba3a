/*
 * Fills the place of the map with a street pattern, an emblem, a title, a sentence and up to two
 * buttons. The kind picks the texts from a table, unless privacyPaused is set: then the pause
 * texts from the props take over. Which buttons appear depends on both the texts and the handlers
 * the caller passes.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { Button } from '../Button';
import { Icon } from '../Icon';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';
import { HeroFades } from './HeroFades';
import { StreetPattern } from './StreetPattern';

export type MapHeroPlaceholderKind = 'searching' | 'permission' | 'location_off' | 'consent' | 'consent_for_map';

/**
 * Shared by 'permission' and 'consent_for_map', which read the same but get different emblems.
 */
const LOCATION_WANTED = {
  title: 'Activează locația',
  text: 'Ca să vezi zona ta pe hartă și să te pontăm corect',
  action: 'Activează locația',
};
/**
 * 'searching' has no action, so it shows no button even when onPress is given.
 */
const CONTENT: Record<MapHeroPlaceholderKind, { title: string; text: string; action?: string | null }> = {
  searching: { title: 'Pregătim harta de pontaj', text: 'Identificăm locul de muncă pentru pontaj' },
  permission: LOCATION_WANTED,
  location_off: { title: 'GPS oprit', text: 'Pornește locația din setări', action: 'Verifică permisiuni' },
  consent: {
    title: 'Pornește Orvanta',
    text: 'Acceptă o dată și te pontăm singuri când ajungi la lucru',
    action: 'Pornește',
  },
  // Of a worker who will go on pressing the button.
  consent_for_map: LOCATION_WANTED,
};

interface MapHeroPlaceholderProps {
  /**
   * A minimum: large letters or a second button make the area grow.
   */
  height?: number;
  kind: MapHeroPlaceholderKind;
  /**
   * Belongs to the main button, whatever its label says, so the caller must match it to the kind
   * or to the pause.
   */
  onPress?: () => void;
  privacyPaused?: boolean;
  pausedMessage?: string;
  /** Null or empty for no button. */
  pausedActionLabel?: string | null;
  /**
   * Affects the main button only; the one to the history stays usable.
   */
  actionDisabled?: boolean;
  /**
   * Its button is shown only during a privacy pause.
   */
  onHistoryPress?: () => void;
}

/** The attendance mode stands over the top left corner, and reaches the middle with large letters. */
const BELOW_MODE = 96;

/** Stands in the map's place, and says why. */
export function MapHeroPlaceholder({
  height = 340,
  kind,
  onPress,
  privacyPaused = false,
  pausedMessage = 'Locația se colectează numai în programul autorizat de firmă.',
  pausedActionLabel = 'Pontează manual',
  actionDisabled = false,
  onHistoryPress,
}: MapHeroPlaceholderProps) {
  const { copy } = useMobileCopy();
  const { top } = useSafeAreaInsets();
  // The pause wins over every kind. With pausedActionLabel null or empty the main button is left
  // out, even if there is an onPress.
  const { title, text, action } = privacyPaused
    ? { title: 'Localizare automată în pauză', text: pausedMessage, action: pausedActionLabel }
    : CONTENT[kind];
  // Without handlers the whole area is read out as one element, title and text together. With one
  // it must not be grouped, or a screen reader could not reach the buttons inside.
  const isOnlyText = !onPress && !onHistoryPress;
  return (
    <View
      accessible={isOnlyText}
      accessibilityLabel={isOnlyText ? `${copy(title)}. ${copy(text)}` : undefined}
      style={[styles.hero, { minHeight: height, paddingTop: top + BELOW_MODE }]}
      testID="map-placeholder"
    >
      <StreetPattern rows={[32, 64]} columns={[30, 68]} />
      <HeroFades />
      <View style={styles.well}>
        <Emblem kind={kind} isPaused={privacyPaused} />
      </View>
      <FontScaleText accessibilityRole="header" style={[type.heading, type.centred, styles.title]}>
        {copy(title)}
      </FontScaleText>
      <FontScaleText style={[type.muted, type.centred]}>{copy(text)}</FontScaleText>
      <View style={styles.buttons}>
        {!!action && onPress && (
          <Button hitSlop={8} isDisabled={actionDisabled} label={copy(action)} onPress={onPress} />
        )}
        {privacyPaused && onHistoryPress && (
          <Button hitSlop={8} label={copy('Istoric și verificări')} onPress={onHistoryPress} variant="secondary" />
        )}
      </View>
    </View>
  );
}

/**
 * The pause changes the emblem only for 'searching', where a spinner would promise progress: it
 * becomes the shield. 'permission' and 'location_off' keep the location pin, and both consent
 * kinds have the shield either way.
 */
function Emblem({ kind, isPaused }: { kind: MapHeroPlaceholderKind; isPaused: boolean }) {
  if (kind === 'searching' && !isPaused) return <ActivityIndicator color={GN_ACCENTS.steel} />;
  if (kind === 'permission' || kind === 'location_off') {
    return <Icon name="location-outline" size={28} color={GN_ACCENTS.steel} />;
  }
  return <Icon name="shield-checkmark-outline" size={28} color={TONES.amber.base} />;
}

/**
 * The top padding is added where the area is drawn, as it depends on the safe area: with an inset
 * of 24 it is 24 + 96 = 120.
 */
const styles = StyleSheet.create({
  // What follows the map begins 16 above its lower edge.
  hero: { alignItems: 'center', justifyContent: 'center', gap: 6, paddingHorizontal: 28, paddingBottom: 32 },
  well: {
    width: 64,
    height: 64,
    borderRadius: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surfaceRaised,
    marginBottom: 10,
  },
  title: { fontSize: 20, lineHeight: 27 },
  buttons: { width: '100%', maxWidth: 300, gap: 10, marginTop: 14 },
});
