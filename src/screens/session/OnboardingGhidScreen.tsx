/*
 * Explains the application in a few numbered cards and then sends the worker back to the entry
 * route. The first card depends on how his attendance starts, while the others are the same for
 * everybody. Closing the guide marks it as seen, which the permissions page asks about before
 * deciding whether to lead here.
 */
import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useAttendanceStart } from '@/hooks/useAttendanceStart';
import { useMobileCopy } from '@/i18n';
import { feedback } from '@/services/feedback';
import { markGuideSeen } from '@/services/workerSession/guideSeen';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { ActionPage } from './ActionPage';
import { Intro } from './Intro';

/**
 * Texts are kept as Romanian source strings and go through `copy` only when rendered. The title
 * also serves as the React key, so two steps must not share one.
 */
interface Step {
  icon: IconName;
  title: string;
  body: string;
}

const ALONE: Step = {
  icon: 'time-outline',
  title: 'Pontajul merge singur',
  body: 'Ajungi la muncă — telefonul te pontează. Pleci — tura se închide. Tu doar muncești.',
};
/**
 * Exported because the permissions page shows the same sentence to whoever records his attendance
 * by hand.
 */
export const HOW_BY_HAND = 'Ajungi la muncă — apasă butonul din Pontaj. Pleci — ține apăsat pentru stop.';

const BY_HAND: Step = {
  icon: 'time-outline',
  title: 'Pontează manual',
  body: HOW_BY_HAND,
};
const STEPS: readonly Step[] = [
  {
    icon: 'eye-outline',
    title: 'Vezi orele tale',
    body: 'În Ore vezi fiecare zi lucrată și aprobările. Totul rămâne salvat, chiar și fără internet.',
  },
  {
    icon: 'alert-circle-outline',
    title: 'Ceva nu e corect? Contestă',
    body: 'Apasă pe ziua cu probleme și alege „Contestă această zi”. Răspunsul vine direct în aplicație.',
  },
];

/** How the application works, once on each phone. */
export function OnboardingGhidScreen() {
  const { copy } = useMobileCopy();
  // With null there are two cards, numbered 1 and 2. Once the way is known its card goes in front,
  // and the same two become 2 and 3.
  const start = useAttendanceStart();
  // Until it is known which of the two holds, neither is said.
  const steps = start === null ? STEPS : [start === 'alone' ? ALONE : BY_HAND, ...STEPS];
  const finish = () => {
    feedback('success');
    // Marked before leaving, and `replace` takes the guide out of the history, so going back does
    // not open it again.
    markGuideSeen();
    router.replace('/');
  };
  // Each card is one accessible element whose label joins title and body, so a screen reader reads
  // it in one go and leaves out the icon and the number.
  return (
    <ActionPage mainButton={<Button size="lg" icon="checkmark" label={copy('Am înțeles, începe')} onPress={finish} />}>
      <Intro icon="sparkles" title={copy('Cum funcționează')} />
      {steps.map(({ icon, title, body }, place) => (
        <View
          key={title}
          accessible
          accessibilityLabel={`${copy(title)}. ${copy(body)}`}
          style={[layout.card, layout.row, styles.step]}
        >
          <Icon name={icon} size={26} color={GN_ACCENTS.lime} />
          <View style={[layout.grow, styles.texts]}>
            <View style={layout.row}>
              <FontScaleText style={[type.heading, layout.grow]}>{copy(title)}</FontScaleText>
              <View style={styles.number}>
                <FontScaleText maxFontSizeMultiplier={1.2} style={type.kicker}>
                  {place + 1}
                </FontScaleText>
              </View>
            </View>
            <FontScaleText style={type.body}>{copy(body)}</FontScaleText>
          </View>
        </View>
      ))}
      <FontScaleText style={[type.small, type.centred]}>
        {copy('Ai o întrebare? Întreabă responsabilul firmei.')}
      </FontScaleText>
    </ActionPage>
  );
}

/**
 * The radius of 14 is half the height of 28, so a single digit sits in a circle, while `minWidth`
 * lets a wider text stretch it.
 */
const styles = StyleSheet.create({
  step: { alignItems: 'flex-start', gap: 14 },
  texts: { gap: 4 },
  number: {
    minWidth: 28,
    height: 28,
    borderRadius: 14,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
});
