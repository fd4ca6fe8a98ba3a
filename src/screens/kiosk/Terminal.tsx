/*
 * Puts together the screen where workers clock in and out by card or PIN. The view comes from
 * outside with its workers, sessions, activity and status; useTerminal adds what is going on right
 * now, such as the chosen mode, worker and typed entry. The panels report presses to its actions,
 * and its new state decides what is drawn next. A result covers everything until useTerminal drops
 * it.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { PageTitle } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useMobileCopy } from '@/i18n';
import type { KioskAuthMethod } from '@/services/kiosk/types';
import { GN_ACCENTS, INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay } from '@/utils/workerDate';
import { CardPanel } from './CardPanel';
import { CloseQuestion } from './CloseQuestion';
import { InformationPanel } from './InformationPanel';
import { PinPad, WorkerChoice } from './PinPanel';
import { ResultOverlay } from './ResultOverlay';
import { SignInBanner, SyncBanners } from './SyncBanners';
import { IS_WIDE, kioskStyles } from './styles';
import type { KioskView } from './useKiosk';
import { useTerminal } from './useTerminal';

/**
 * The tabs in the order they are shown. The modes are also the values that the panels below are
 * chosen by.
 */
const MODES = [
  { mode: 'nfc', label: 'Card NFC' },
  { mode: 'pin', label: 'Cod PIN' },
] as const;

/**
 * A chosen worker outranks the mode: the keypad then replaces both the card panel and the list of
 * names, whichever tab is current. So it can also serve someone who is closing the kiosk from the
 * card tab.
 */
export function Terminal({ view, refresh }: { view: KioskView; refresh: () => void }) {
  // The entry goes no further than this component: the keypad gets its length.
  const { mode, worker, entry, isProcessing, result, ...actions } = useTerminal(view, refresh);
  const { choose, leave, pressKey, readCard, confirm, deny, switchMode, isAskedToSignOut, closeQuestion } = actions;
  // Undefined while the status has no config; the overlay takes that too.
  const site = view.status.config?.projectName;
  // The time of the pass is looked up in the activity, as it is not read from the result. find
  // stops at the worker's first entry, so this is his latest pass only as long as the newest
  // entries come first. Without an entry it is undefined, and the overlay leaves out the line with
  // the time.
  const passedAt = view.activity.find(({ workerId }) => workerId === result?.worker?.id)?.timestamp;
  // A new key makes React build the ScrollView afresh, at the top, together with all that is in
  // it. State that must outlive the choice of a worker therefore belongs in useTerminal, not in a
  // panel. The overlay comes last because it fills the screen and has to lie above its siblings.
  return (
    <>
      {/* A worker far down a long list finds the keypad without scrolling back. */}
      <ScrollView key={worker?.id} contentContainerStyle={styles.content}>
        {/* Both make way for the keypad, which must be seen whole. */}
        {(IS_WIDE || !worker) && <Header presentCount={view.sessions.length} status={view.status} />}
        {!worker && <SignInBanner onPress={leave} />}
        <View style={styles.panels}>
          <View style={[layout.card, kioskStyles.stack, styles.authentication]}>
            <ModeTabs current={mode} onChoose={switchMode} />
            {mode === 'nfc' && !worker && <CardPanel isReading={isProcessing} onPress={readCard} />}
            {mode === 'pin' && !worker && <WorkerChoice workers={view.workers} onChoose={choose} />}
            {worker && (
              <PinPad
                name={worker.name}
                isLeavingKiosk={worker.isLeavingKiosk}
                digits={entry.length}
                onKey={pressKey}
                onBack={() => choose(null)}
              />
            )}
          </View>
          <View style={[kioskStyles.stack, styles.information]}>
            <InformationPanel sessions={view.sessions} activity={view.activity} />
          </View>
        </View>
      </ScrollView>
      {/* In a queue they come and go: above the names they would move them away from the next finger. */}
      {!worker && <SyncBanners />}
      {isAskedToSignOut && <CloseQuestion presentCount={view.sessions.length} onClose={closeQuestion} />}
      {result && <ResultOverlay result={result} passedAt={passedAt} site={site} onConfirm={confirm} onDeny={deny} />}
    </>
  );
}

/**
 * Shows the day, the site and how many are present. Its badge says two things at once: the colour
 * and icon tell whether NFC is available, the text counts the open sessions.
 */
function Header({ presentCount, status }: { presentCount: number; status: KioskView['status'] }) {
  const { nfcAvailable: hasNfc, config } = status;
  const { copy } = useMobileCopy();
  // The day is worked out again from the clock at each render, and as a day in Romania, whatever
  // time zone the phone is set to.
  const today = formatRomaniaDay(toRomaniaDateKey(useMinuteClock()));
  const tone = hasNfc ? TONES.green : TONES.neutral;
  return (
    <View style={[layout.row, styles.header]}>
      <View style={styles.titles}>
        <PageTitle text={copy('Pontaj')} />
        <FontScaleText style={[type.small, styles.date]}>{today}</FontScaleText>
        {/* A kiosk that was carried to another site still books to this one. */}
        <FontScaleText style={type.small}>{config?.projectName}</FontScaleText>
      </View>
      <View style={[kioskStyles.badge, { backgroundColor: tone.tint }]}>
        <Icon name={hasNfc ? 'radio' : 'close-circle-outline'} size={18} color={tone.base} />
        <FontScaleText style={type.strong}>{copy('{{count}} prezenți', { count: presentCount })}</FontScaleText>
      </View>
    </View>
  );
}

/**
 * Reports the pressed mode and keeps none itself. A press on the current tab is reported too, so
 * onChoose must bear being given the mode it already has.
 */
function ModeTabs({ current, onChoose }: { current: KioskAuthMethod; onChoose: (mode: KioskAuthMethod) => void }) {
  return (
    <View accessibilityRole="tablist" style={styles.tabs}>
      {MODES.map(({ mode, label }) => (
        <Pressable
          key={mode}
          accessibilityRole="tab"
          aria-selected={mode === current}
          onPress={() => onChoose(mode)}
          style={[layout.target, styles.tab, mode === current && styles.currentTab]}
        >
          <CopyText
            maxFontSizeMultiplier={TITLE_SCALE}
            style={[type.strong, type.centred, kioskStyles.large, mode === current && styles.currentLabel]}
          >
            {label}
          </CopyText>
        </Pressable>
      ))}
    </View>
  );
}

/**
 * On a wide screen the panels stand side by side: of a width of 800, padding and gap leave 740,
 * shared about two to one between clocking and information. On a narrow one they are stacked
 * without flex, so each is as high as its content and the page scrolls.
 */
const styles = StyleSheet.create({
  content: { gap: 12, padding: IS_WIDE ? 24 : 16 },
  header: { flexWrap: 'wrap' },
  titles: { flexGrow: 1, flexShrink: 1 },
  date: { textTransform: 'capitalize' },
  panels: { flexDirection: IS_WIDE ? 'row' : 'column', alignItems: IS_WIDE ? 'flex-start' : 'stretch', gap: 12 },
  authentication: IS_WIDE ? { flex: 2 } : { padding: 14, gap: 6 },
  information: IS_WIDE ? { flex: 1 } : {},
  tabs: { flexDirection: 'row', borderRadius: RADII.pill, backgroundColor: INK_SURFACES.surfaceRaised },
  tab: { flex: 1, borderRadius: RADII.pill },
  currentTab: { backgroundColor: GN_ACCENTS.lime },
  currentLabel: { color: GN_ACCENTS.onLime },
});
