/*
 * Puts the home page together from the state that useHome gives: the header, a scrolling column of
 * cards and doors, and a dialog for disputing a day. The cards get their share of that state as
 * props; presses lead to another screen or back into the state, as when the history is read again.
 * A suspect day picked on its card is kept here, which opens the dialog, and a dispute that
 * succeeds puts that day off. While the state is still awaited, a skeleton stands in for the page.
 */
import { useCallback, useState } from 'react';
import { Platform, ScrollView, StatusBar, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { DayDisputeModal } from '@/components/hours/DayDisputeModal';
import { DoorRow } from '@/components/hours/DoorRow';
import { look } from '@/components/hours/look';
import { SalaryInkCard } from '@/components/hours/SalaryInkCard';
import { openScreen } from '@/components/openScreen';
import { layout } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useSyncStatus } from '@/hooks/useSyncStatus';
import { useMobileCopy } from '@/i18n';
import { feedback } from '@/services/feedback';
import type { SuspectDay } from '@/services/hours/suspectDays';
import { useAuthStore } from '@/store/authStore';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { getWorkerTabBarHeight } from '../tabs/tabMetrics';
import { UpgradeBanner } from '../tabs/UpgradeBanner';
import { DiscrepancyCard } from './DiscrepancyCard';
import { EndedHoursCard } from './EndedHoursCard';
import { Entering } from './Entering';
import { HeroCard } from './HeroCard';
import { HomeHeader } from './HomeHeader';
import { HomeQuickAccess } from './HomeQuickAccess';
import { HomeRhythmCard } from './HomeRhythmCard';
import { HomeScreenSkeleton } from './HomeScreenSkeleton';
import { MachinesHomeDoor } from './MachinesHomeDoor';
import { QuantitiesHomeDoor } from './QuantitiesHomeDoor';
import { TomorrowBand } from './TomorrowBand';
import { HomeUpdatesPanel } from './updates/HomeUpdatesPanel';
import { useHome } from './useHome';

function openHours(): void {
  haptics.impact('light');
  openScreen('/ore');
}

/**
 * Like openHours it is defined once, outside the component, so the memoised rhythm card does not
 * see a new onPress at each render.
 */
function openCalendar(): void {
  feedback('navigate');
  openScreen('/calendar');
}

// In a browser this role hides all that lies inside it from the screen reader.
const SCROLL_ROLE = Platform.OS === 'web' ? undefined : 'scrollbar';

/**
 * The content is a separate component because a boundary catches only errors thrown below it; a
 * failure in useHome would otherwise pass it by.
 */
export function HomeScreen() {
  return (
    <WorkerErrorBoundary>
      <HomeScreenContent />
    </WorkerErrorBoundary>
  );
}

/**
 * Otherwise his hours would stay on the phone, and he would not know why. Whoever may not go on at all without an update
 * reads so over every tab.
 */
function UpdateNotice() {
  const isToldAnyway = useAuthStore((session) => session.upgradeRequired);
  const { waitingForUpdateCount } = useSyncStatus();
  // Two waiting items show the banner, but not while upgradeRequired is set, or the worker would
  // read the same thing twice. When a condition fails the result is false, which React draws as
  // nothing.
  return waitingForUpdateCount > 0 && !isToldAnyway && <UpgradeBanner />;
}

function HomeScreenContent() {
  const { copy } = useMobileCopy();
  const home = useHome();
  const { isFocused, hero, pay, weekStats, tomorrow } = home;
  // An unfocused screen holds still just like one with reduced motion. The hook must stay on the
  // left: after the ||, it would be skipped whenever the left side was true, and the order of
  // hooks would change.
  const isStill = useReducedMotion() || !isFocused;
  // Font scale and bottom inset both enter into the height of the tab bar. The padding below takes
  // that height plus 24, but at least 120: a bar of 80 gives 120, a bar of 110 gives 134.
  const tabBarHeight = getWorkerTabBarHeight(useWindowDimensions().fontScale, useSafeAreaInsets().bottom);
  // The day and its putOff are kept together, so a successful dispute puts off the day it was
  // opened for. Null means that the dialog is closed.
  const [disputed, setDisputed] = useState<(SuspectDay & { putOff(): void }) | null>(null);
  // The function goes in as a field of an object; handed to setDisputed bare, it would be run as a
  // state updater. The empty dependency list keeps the callback the same for the card that
  // receives it.
  const dispute = useCallback((day: SuspectDay, putOff: () => void) => setDisputed({ ...day, putOff }), []);
  const closeDispute = useCallback(() => setDisputed(null), []);
  // This return must stay below all the hooks above, so that the skeleton and the full page call
  // the same ones in the same order.
  if (home.isAwaited) return <HomeScreenSkeleton />;

  // The delays rise from 100 to 400 down the page, so a new entering section needs one that fits
  // its place. Pay and tomorrow are left out when they have no value, and the card of ended hours
  // gives way while the worker is checked in. The dialog stays mounted outside the scroll view,
  // and with no day chosen its date, message and success handler are undefined.
  return (
    <View style={layout.page} testID="home-screen">
      <StatusBar barStyle="light-content" />
      <ScrollView
        accessibilityLabel={copy('Ecran principal - deruleaza pentru mai mult continut')}
        accessibilityRole={SCROLL_ROLE}
        contentContainerStyle={{ paddingBottom: Math.max(120, tabBarHeight + 24) }}
        showsVerticalScrollIndicator={false}
      >
        <HomeHeader
          greeting={home.greeting}
          hasWorked={home.hasWorked}
          isCheckedIn={hero.isCheckedIn}
          isStill={isStill}
          name={home.name}
          today={home.today}
        />
        <View style={look.column}>
          <Entering accessibilityRole="summary" delay={100}>
            <HeroCard {...hero} isFocused={isFocused} onReadAgain={home.readHistoryAgain} />
          </Entering>
          {!hero.isCheckedIn && <EndedHoursCard />}
          <UpdateNotice />
          <HomeUpdatesPanel work={home.work} />
          {home.refusedCount > 0 && (
            <DoorRow
              detail={copy('{{count}} nu s-au trimis', { count: home.refusedCount })}
              icon="alert-circle-outline"
              isWaiting
              route="/teren?open=refused"
              title={copy('Lucrări')}
            />
          )}
          <DiscrepancyCard onVerify={dispute} visits={home.recordedVisits} />
          {pay && (
            <Entering delay={200}>
              <SalaryInkCard {...pay} onPress={openHours} />
            </Entering>
          )}
          <Entering delay={250}>
            <HomeRhythmCard
              account={home.account}
              enabled={isFocused}
              localComplete={home.localComplete}
              localEntries={home.localEntries}
              onPress={openCalendar}
              reducedMotion={isStill}
              todayKey={home.today}
              weekStats={weekStats}
              weekTotalLabel={formatHoursMinutes(weekStats.totalHours)}
            />
          </Entering>
          {tomorrow && (
            <Entering delay={300}>
              <TomorrowBand {...tomorrow} />
            </Entering>
          )}
          <QuantitiesHomeDoor />
          <MachinesHomeDoor />
          <CopyText accessibilityRole="header" style={[look.kicker, look.section]}>
            ACCES RAPID
          </CopyText>
          <Entering delay={400}>
            <HomeQuickAccess onNavigate={openScreen} projectsCount={home.projectsCount} tasksCount={home.tasksCount} />
          </Entering>
        </View>
      </ScrollView>
      <DayDisputeModal
        initialDate={disputed?.suggestedDispute.date}
        initialMessage={disputed?.suggestedDispute.prefillMessage}
        isOpen={disputed !== null}
        onClose={closeDispute}
        onSuccess={disputed?.putOff}
        visits={home.visits}
      />
    </View>
  );
}
