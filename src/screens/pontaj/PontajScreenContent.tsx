/*
 * Lays out the attendance tab: map on top, duty controls, at most one card, two links, and the
 * sheets. One call of usePontajScreen supplies the state and actions, and the same object goes to
 * the map, the card and the sheets, so they agree within a render. Nothing is decided twice here:
 * the hook's view names the card, and this component only looks it up.
 */
import { router } from 'expo-router';
import { useEffect, useRef } from 'react';
import { type PressableProps, RefreshControl, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { Icon, type IconName } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { AttendanceDutyControls } from '@/components/pontaj/AttendanceDutyControls';
import { ReadOnlyBanner } from '@/components/pontaj/ReadOnlyBanner';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { IN_REVIEW } from '@/services/hours/entryWording';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { HistoryCard } from './parts/HistoryCard';
import { MapHero } from './parts/MapHero';
import { ReadyCard } from './parts/ReadyCard';
import { Sheets } from './parts/Sheets';
import { ShiftCard } from './parts/ShiftCard';
import { usePontajScreen } from './state/usePontajScreen';

/**
 * The keys are the values view.card can name; a new kind of card needs an entry here before it can
 * be shown.
 */
const CARDS = { history: HistoryCard, shift: ShiftCard, ready: ReadyCard };

export function PontajScreenContent() {
  const { copy } = useMobileCopy();
  // The inset is added to the scroll padding: an inset of 34 gives 254, and with the 120 margin of
  // the block above it 374 points stay free below the last link.
  const { bottom } = useSafeAreaInsets();
  const screen = usePontajScreen();
  const { view, actions, isCheckedIn } = screen;
  // Without a card in the view this is falsy and the place stays empty.
  const Card = view.card && CARDS[view.card];
  // The ref is empty until the list is mounted, hence the optional call in the effect. The effect
  // depends on the card's name alone, so a refresh that keeps the card leaves the scroll position
  // as it is.
  const page = useRef<ScrollView>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another state is read from its top, where the map says it
  useEffect(() => void page.current?.scrollTo({ y: 0, animated: false }), [view.card]);
  // The sheets are siblings of the scroll view, so they do not scroll with the page. The duty
  // controls are disabled during a check-out and also while the stop is not ready. A manual start
  // is offered when rescue is allowed or the worker is checked in: checked in with an unready stop
  // gives both disabled and available.
  return (
    <View style={layout.page} testID="pontaj-screen">
      <ReadOnlyBanner />
      <ScrollView
        ref={page}
        contentContainerStyle={{ paddingBottom: bottom + 220 }}
        refreshControl={
          <RefreshControl onRefresh={screen.refresh} refreshing={screen.isRefreshing} tintColor={GN_ACCENTS.steel} />
        }
        showsVerticalScrollIndicator={false}
      >
        <MapHero screen={screen} />
        <View style={styles.below}>
          <AttendanceDutyControls
            active={isCheckedIn}
            disabled={screen.isCheckingOut || !screen.isStopReady}
            manualStartAvailable={screen.isRescueAllowed || isCheckedIn}
            onFinish={() => void actions.handleCheckOut({ skipConfirmation: true })}
            projectId={screen.session?.projectId}
            state={screen.scheduleState}
          />
          {Card && <Card screen={screen} />}
          <View>
            <Link
              accessibilityHint={copy('Apasă dublu pentru a deschide formularul de contestatie')}
              accessibilityLabel={copy('Raporteaza o problema cu pontajul')}
              icon="flag-outline"
              label={copy('Ceva nu e corect?')}
              onPress={() => {
                haptics.impact('light');
                actions.openDispute();
              }}
            />
            <Link
              accessibilityLabel={copy('Deschide istoricul și verificările de pontaj')}
              icon="list-outline"
              label={copy('Istoric și verificări')}
              note={screen.isInReview && copy(IN_REVIEW)}
              onPress={() => router.push('/attendance-review')}
            />
          </View>
        </View>
      </ScrollView>
      <Sheets screen={screen} />
    </View>
  );
}

/**
 * The rest of the press properties come from the caller, such as onPress and the accessibility
 * label and hint.
 */
interface LinkProps extends PressableProps {
  icon: IconName;
  label: string;
  /**
   * Accepts false so that a caller can write a condition followed by the text, as the history link
   * does with isInReview.
   */
  note?: string | false;
}

/**
 * The caller's properties are spread first, so the role and style set here win; a style passed in
 * would have no effect.
 */
function Link({ icon, label, note, ...props }: LinkProps) {
  return (
    <Pressable
      {...props}
      accessibilityRole="button"
      style={({ pressed }) => [layout.row, styles.link, pressed && layout.pressed]}
    >
      <Icon name={icon} size={20} color={INK_SURFACES.textMuted} />
      <View style={layout.grow}>
        <FontScaleText style={type.body}>{label}</FontScaleText>
        {!!note && <FontScaleText style={type.warning}>{note}</FontScaleText>}
      </View>
      <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
    </Pressable>
  );
}

/**
 * The link's height is a minimum, so a row grows when it carries a note or large text.
 */
const styles = StyleSheet.create({
  // It begins in the map's fade, so that the main button shows without scrolling on a small phone.
  below: { gap: 12, marginTop: -16, marginBottom: 120, paddingHorizontal: 14 },
  link: { minHeight: 56, marginHorizontal: 6, borderBottomWidth: 1, borderBottomColor: INK_SURFACES.surfaceHair },
});
