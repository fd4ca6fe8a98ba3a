/*
 * Asks the worker whether attendance is kept automatically, with location, or by hand. Question
 * picks the screen from the notice state in the auth store: the wording built in here, or
 * FirmNoticeScreen. Both are given the same onAnswer from useLateConsent. In the built-in screen
 * the two buttons lead to accept and decline of useTrackingChoice, and the isBusy it returns holds
 * back the second button while an answer is under way.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { Button } from '@/components/Button';
import { ChoiceRow } from '@/components/ChoiceRow';
import { CompanyName } from '@/components/CompanyName';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { FactRow } from '@/components/fieldWork/pieces';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { WayBack } from '@/components/ScreenHeader';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { Disclosure } from './Disclosure';
import { FirmNoticeScreen } from './FirmNoticeScreen';
import { Intro } from './Intro';
import { useLateConsent } from './useLateConsent';
import { useTrackingChoice } from './useTrackingChoice';

/** Where the worker chooses between automatic and manual attendance; in the words of the firm, where it has its own. */
export function TrackingConsentScreen() {
  // Question is a component of its own so that its hooks, useLateConsent among them, run only once
  // the session boundary draws its children.
  return (
    <ErrorBoundary>
      <WorkerHistorySessionBoundary
        title="Informarea despre pontaj"
        message="Intră în cont pentru a verifica alegerea privind localizarea."
      >
        <Question />
      </WorkerHistorySessionBoundary>
    </ErrorBoundary>
  );
}

function Question() {
  // A session without a notice counts as 'legacy' and gets the built-in wording. Only the state is
  // selected, so other changes in the store do not redraw the question.
  const noticeState = useAuthStore((session) => session.workerNotice?.state ?? 'legacy');
  const onAnswer = useLateConsent();
  // Any state other than 'legacy' leads to the firm's screen, so a state added later lands there
  // too. If the state changes while the question is open, React mounts the other screen afresh,
  // and a tick already set is lost.
  const Asked = noticeState === 'legacy' ? TrackingConsentScreenContent : FirmNoticeScreen;
  return <Asked onAnswer={onAnswer} />;
}

/** In texts of normal size; larger ones stand below one another. */
const LEAST_TILE_WIDTH = 96;

/**
 * The texts serve as React keys and as the input of copy, so they have to differ from one another.
 * They are translated only when drawn.
 */
const BENEFITS: readonly { icon: IconName; text: string }[] = [
  { icon: 'time-outline', text: 'Nu uiți să te pontezi' },
  { icon: 'eye-outline', text: 'Vezi exact orele' },
  { icon: 'shield-checkmark-outline', text: 'Dovadă clară' },
];

/**
 * The headings are the React keys here, so two entries must not share one. Heading and text both
 * pass through copy at drawing, which lets this list be built before the language is known.
 */
const DETAILS: readonly { heading: string; text: string }[] = [
  {
    heading: 'Ce vede firma',
    text: 'Orele de lucru · intrările și ieșirile din zona de lucru · locul unde ești pontat.',
  },
  {
    heading: 'Ce rămâne privat',
    text: 'Locația în afara turei · traseul tău · pauzele · adresa ta personală.',
  },
  {
    heading: 'Cum funcționează',
    text: 'GPS-ul pornește doar în tură, la locul de muncă, ca dovadă a orelor. În afara programului e oprit.',
  },
  {
    heading: 'Drepturile tale (GDPR)',
    text: 'Poți cere datele, retrage consimțământul (pontaj manual) sau șterge tot — din Confidențialitate GPS, în profil.',
  },
];

function TrackingConsentScreenContent({ onAnswer }: { onAnswer: () => void }) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  // Tiles widen with the text: at a scale of 1 each asks for 96, at 1.5 for 144. Those that no
  // longer fit side by side wrap to the next row.
  const { fontScale } = useWindowDimensions();
  // Starts unticked on each mount. The tick does not disable the accept button: a press without it
  // still calls accept, with hasRead false, and the answer to that is left to useTrackingChoice.
  const [hasRead, setHasRead] = useState(false);
  const [isOpen, setOpen] = useState(false);
  // While isBusy holds, the manual button is disabled, so a refusal cannot be started on top of a
  // running consent. The accept button loses its visible label then, and its separate
  // accessibilityLabel keeps a name for screen readers.
  const { isBusy, accept, decline } = useTrackingChoice(onAnswer);
  // Takes a state setter and returns the press handler for it, so the tick and the details share
  // one path. The update form flips the latest value: two presses before a redraw go from false to
  // true and back, where writing !hasRead twice would leave true.
  const toggle = (change: (update: (previous: boolean) => boolean) => void) => () => {
    haptics.impact('light');
    change((previous) => !previous);
  };

  // The top inset pads the whole page, so the way back stays below the status bar. The bottom
  // inset goes into the scrolled content instead, plus 24: an inset of 34 gives 58, and the last
  // line can be scrolled clear of the edge.
  return (
    <View style={[layout.page, { paddingTop: top }]} testID="tracking-consent-screen">
      <WayBack />
      <ScrollView
        contentContainerStyle={[styles.content, { paddingBottom: bottom + 24 }]}
        testID="tracking-consent-scroll"
      >
        <Intro icon="shield-checkmark" title={`${copy('Orele tale,')}\n${copy('pontate corect')}`}>
          <FontScaleText style={[type.muted, type.centred]}>
            <CompanyName />
            {`  ${copy('· Orele de lucru, într-un singur loc.')}`}
          </FontScaleText>
        </Intro>

        <View style={[layout.card, styles.card]}>
          <FontScaleText style={type.heading}>{copy('Locația, doar pentru pontaj')}</FontScaleText>
          <FactRow
            icon="eye-outline"
            color={TONES.green.base}
            label={copy('VEDE')}
            value={copy('Locul și ora — doar cât ești în tură')}
          />
          <FactRow icon="eye-off-outline" label={copy('NU VEDE')} value={copy('Nimic în afara programului tău')} />
        </View>

        <View style={styles.benefits}>
          {BENEFITS.map(({ icon, text }) => (
            <View key={text} style={[styles.benefit, { flexBasis: LEAST_TILE_WIDTH * fontScale }]}>
              <Icon name={icon} size={22} color={GN_ACCENTS.lime} />
              <FontScaleText style={[type.small, type.centred, styles.benefitText]}>{copy(text)}</FontScaleText>
            </View>
          ))}
        </View>

        <Disclosure
          title={copy('Cum funcționează & drepturile tale')}
          subtitle={copy('GDPR · ștergere · pontaj manual · termeni')}
          label={copy('Cum funcționează și drepturile tale')}
          isOpen={isOpen}
          onToggle={toggle(setOpen)}
        >
          {DETAILS.map(({ heading, text }) => (
            <View key={heading} style={styles.detail}>
              <FontScaleText accessibilityRole="header" style={[type.kicker, styles.capitals]}>
                {copy(heading)}
              </FontScaleText>
              <FontScaleText style={type.body}>{copy(text)}</FontScaleText>
            </View>
          ))}
          <TextLink
            accessibilityRole="link"
            label={copy('Citește termenii compleți')}
            onPress={() => router.push('/terms')}
          />
        </Disclosure>

        <ChoiceRow
          kind="checkbox"
          label={copy('Am citit și am înțeles')}
          isChosen={hasRead}
          onPress={toggle(setHasRead)}
          testID="consent-read-checkbox"
        />
        <Button
          size="lg"
          accessibilityLabel={copy('Pornește Orvanta')}
          icon="time-outline"
          isBusy={isBusy}
          label={isBusy ? '' : copy('Pornește Orvanta')}
          onPress={() => accept({ hasRead })}
          testID="consent-accept-btn"
        />
        <Button
          variant="secondary"
          isDisabled={isBusy}
          label={copy('Prefer pontaj manual')}
          onPress={decline}
          testID="consent-decline-btn"
        />
        <FontScaleText style={[type.small, type.centred]}>
          {copy('Schimbi oricând din profil · întrebări? responsabilul firmei')}
        </FontScaleText>
      </ScrollView>
    </View>
  );
}

/**
 * The benefits row needs flexWrap together with flexGrow on its tiles: the basis set at drawing
 * decides how many fit in a row, and growing fills what is left. The content stops at 520 wide and
 * is centred on broader screens.
 */
const styles = StyleSheet.create({
  content: { width: '100%', maxWidth: 520, alignSelf: 'center', paddingHorizontal: 20, paddingTop: 20, gap: 14 },
  card: { gap: 14 },
  benefits: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  benefit: {
    flexGrow: 1,
    alignItems: 'center',
    gap: 6,
    borderRadius: 18,
    paddingHorizontal: 6,
    paddingVertical: 12,
    backgroundColor: INK_SURFACES.surface,
  },
  benefitText: { color: INK_SURFACES.text },
  detail: { gap: 2 },
  capitals: { textTransform: 'uppercase' },
});
