/*
 * Shows the profile page's settings: app language, confirmation sounds and rows leading to other
 * screens, the phone's own settings, offline maps and the recovery sheet. It keeps no state of its
 * own. Values and actions come from the profile state passed in, and a press calls back into it,
 * so what is drawn changes when that state does. The language marked as chosen is the exception:
 * it is read from the translation hook.
 */
import { StyleSheet, Switch, View } from 'react-native';
import { phoneSettings } from '#platform/phoneSettings';
import { decorative, Icon } from '@/components/Icon';
import { ListRow } from '@/components/list';
import { openScreen } from '@/components/openScreen';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText, FontScaleText } from '@/components/text';
import { getSupportedLanguages, useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { MenuCard, MenuRow } from './Menu';
import type { ProfileState } from './useProfile';

/** A browser's switch takes the second when it is on. */
const THUMB = { thumbColor: INK_SURFACES.text, activeThumbColor: INK_SURFACES.text };

/**
 * Sounds have three states: true, false and null for not known. Null disables the row and is drawn
 * as off, and the comparisons with true keep null from reaching the switch. Because a disabled row
 * takes no press, the negation in onPress only ever turns true into false or false into true.
 */
export function SettingsSection({ profile }: { profile: ProfileState }) {
  const { copy } = useMobileCopy();
  // In the sounds row the outer Pressable carries the role, label, hint and checked state, and it
  // alone handles the touch. The inner view lets touches through, and its Switch has no change
  // handler: it is just a picture of the value. Whoever changes the label or hint must change it
  // in both places, as the visible row repeats them. A failure to open the phone's settings is
  // swallowed, so the press then shows nothing.
  return (
    <View>
      <SectionLabel title={copy('SETĂRI')} />
      <LanguageChoice profile={profile} />
      <MenuCard>
        <MenuRow icon="location-outline" title="Confidențialitate GPS" onPress={() => openScreen('/(tabs)/privacy')} />
        {/* The whole row: the switch alone is too small for a finger. */}
        <Pressable
          accessibilityRole="switch"
          accessibilityLabel={copy('Sunete de confirmare')}
          accessibilityHint={copy('Un sunet discret la reușită')}
          aria-checked={profile.hasSounds === true}
          disabled={profile.hasSounds === null}
          onPress={() => profile.switchSounds(!profile.hasSounds)}
          style={({ pressed }) => pressed && layout.pressed}
        >
          <View {...decorative} pointerEvents="none" style={styles.sounds}>
            <View style={layout.grow}>
              <ListRow
                dark
                isLast
                ion="volume-medium-outline"
                title={copy('Sunete de confirmare')}
                detail={copy('Un sunet discret la reușită')}
                detailPlacement="below"
              />
            </View>
            <Switch
              value={profile.hasSounds === true}
              {...THUMB}
              trackColor={{ false: INK_SURFACES.surfaceHair, true: TONES.blue.base }}
            />
          </View>
        </Pressable>
        <MenuRow
          icon="notifications-outline"
          title="Setări notificări telefon"
          onPress={() => void phoneSettings.openApplicationPage().catch(() => undefined)}
        />
        <MenuRow icon="map-outline" title="Hărți offline" detail={profile.mapsDetail} onPress={profile.fetchMaps} />
        <MenuRow icon="cloud-outline" title="Copie de recuperare" onPress={() => profile.setOverlay('recovery')} />
        <MenuRow
          icon="shield-checkmark-outline"
          title="Permisiuni"
          isLast
          onPress={() => openScreen('/permissions-setup')}
        />
      </MenuCard>
    </View>
  );
}

/**
 * While a change is running every language is disabled, so a second choice cannot overtake the
 * first. A failed change shows an alert and leaves the choices enabled for another try.
 */
function LanguageChoice({ profile: { languageChange, chooseLanguage } }: { profile: ProfileState }) {
  // The mark follows the language in use and not the last press, so a tapped language is shown as
  // chosen only once the app has really switched to it.
  const { copy, language } = useMobileCopy();
  // Language names are shown as the list supplies them, without translation, so a worker can find
  // their own whichever language is active. The chosen one is marked by a tick as well as by
  // colour, and reported through aria-checked.
  return (
    <View style={styles.language}>
      <CopyText style={type.strong}>Limba aplicației</CopyText>
      <View accessibilityRole="radiogroup" accessibilityLabel={copy('Limba aplicației')} style={styles.languages}>
        {getSupportedLanguages().map(({ code, name }) => (
          <Pressable
            key={code}
            accessibilityRole="radio"
            aria-checked={code === language}
            disabled={languageChange === 'running'}
            onPress={() => chooseLanguage(code)}
            style={({ pressed }) => [styles.choice, code === language && styles.chosen, pressed && layout.pressed]}
          >
            {code === language && <Icon name="checkmark" size={18} color={GN_ACCENTS.onLime} />}
            <FontScaleText style={[type.strong, code === language && styles.onChosen]}>{name}</FontScaleText>
          </Pressable>
        ))}
      </View>
      {languageChange === 'failed' && (
        <CopyText accessibilityRole="alert" style={type.warning}>
          Schimbarea limbii nu a fost salvată. Încearcă din nou.
        </CopyText>
      )}
    </View>
  );
}

/**
 * The sounds row draws its own hairline so that it runs beneath the switch too, while the list row
 * inside is marked last. Language choices grow to fill their line and wrap when they no longer
 * fit: in a width of 354, two at their smallest take 130 + 12 + 130 = 272, and a third would need
 * 414, so it moves down. Their height is a minimum, which leaves room for enlarged text.
 */
const styles = StyleSheet.create({
  sounds: { ...layout.row, borderBottomWidth: 1, borderBottomColor: INK_SURFACES.surfaceHair },
  language: { gap: 8, marginBottom: 14 },
  languages: { flexDirection: 'row', flexWrap: 'wrap', gap: 12 },
  choice: {
    flexGrow: 1,
    minWidth: 130,
    paddingHorizontal: 12,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    minHeight: 52,
    borderRadius: 16,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  chosen: { borderColor: GN_ACCENTS.lime, backgroundColor: GN_ACCENTS.lime },
  onChosen: { color: GN_ACCENTS.onLime },
});
