/*
 * Draws the journal tab: figures, location chips, warnings, the call to write today's note, and
 * the notes by day. One useDailyLog state feeds the whole page and is also handed to
 * useJournalForm, so the form and the list work from the same locations and notes. The header's
 * icon and the large button both open the form, which is drawn beside the page as a sheet. Pulling
 * down, the amber link and the retry button of an empty list all run the same refresh, while notes
 * of an older version have a retry of their own.
 */
import { RefreshControl, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { IconControl } from '@/components/IconControl';
import { WorkerListEmpty } from '@/components/list';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useMobileCopy } from '@/i18n';
import type { LegacyJournalRecoveryNotice } from '@/services/fieldWork/workerDailyLogs';
import { isRead } from '@/services/foundation/readState';
import { INK_SURFACES } from '@/theme/ink';
import { TabPage } from '../tabs/ToolPage';
import { JournalForm } from './JournalForm';
import { dayHeaderLabel, groupByDay, nameOfLocation } from './journalRules';
import { LogCard } from './LogCard';
import { ProjectChips, rowsOf } from './ProjectChips';
import { SummaryCard } from './SummaryCard';
import { type DailyLogState, useDailyLog } from './useDailyLog';
import { useJournalForm } from './useJournalForm';

/** The worker's own journal of one site. Another worker finds nothing of it, neither a note nor a half-written one. */
export function DailyLogScreen() {
  // The hooks run in the inner component because an error boundary catches only what is thrown
  // below it. Called here, a hook that throws would get past it.
  return (
    <WorkerErrorBoundary>
      <DailyLogScreenContent />
    </WorkerErrorBoundary>
  );
}

function DailyLogScreenContent() {
  const { copy } = useMobileCopy();
  const screen = useDailyLog();
  // The form reads the screen's state, so useDailyLog has to run first.
  const form = useJournalForm(screen);
  const { projectId, todaysSite, locations, dailyLogs, state } = screen;
  // The hint under the button asks the worker to connect only once the sites have finished loading
  // without one for today. While they load, the button is already off but the usual hint stays, so
  // no warning flashes by. The button for more notes also stays during a load, switched off, so
  // that it cannot be pressed twice.
  return (
    <>
      <TabPage
        title={copy('Jurnal')}
        action={<IconControl accessibilityLabel={copy('Înregistrare nouă')} icon="add" onPress={form.open} />}
        refreshControl={<RefreshControl refreshing={screen.isRefreshing} onRefresh={screen.refresh} />}
        testID="daily-log-screen"
      >
        {/* Of a journal that was read in part every figure would be wrong. */}
        {isRead(state) && <SummaryCard logs={dailyLogs} locations={locations} />}
        <ProjectChips projects={rowsOf(locations)} selectedId={projectId} onSelect={screen.selectLocation} />
        {(screen.localReadFailed || screen.hasRefreshFailed) && (
          <TextLink
            tone="amber"
            iconBefore="refresh"
            label={copy('Nu am putut actualiza toate notele. Încearcă din nou.')}
            onPress={screen.refresh}
          />
        )}
        <OlderNotes notice={screen.legacyRecovery} onRetry={screen.refreshLegacyRecovery} />
        <View style={styles.call}>
          <Button
            icon="create-outline"
            label={copy('Notează ziua de azi')}
            isDisabled={todaysSite === null}
            onPress={form.open}
          />
          <FontScaleText style={type.small}>
            {copy(
              todaysSite === null && screen.sitesState !== 'loading'
                ? 'Conectează-te pentru a verifica locațiile atribuite. Notele salvate rămân pe telefon.'
                : 'Ce ai lucrat, vremea, probleme — pe scurt',
            )}
          </FontScaleText>
        </View>
        <Days screen={screen} />
        {(screen.hasMore || screen.isLoadingMore) && (
          <Button
            variant="outline"
            label={copy(screen.isLoadingMore ? 'Se încarcă…' : 'Note mai vechi')}
            isDisabled={screen.isLoadingMore || !screen.isOnline}
            onPress={screen.loadMore}
          />
        )}
      </TabPage>
      <JournalForm form={form} screen={screen} />
    </>
  );
}

/**
 * Keyed by the notice's kind; 'none' has no entry because OlderNotes returns before it looks one
 * up.
 */
const OLDER_NOTES = {
  checking: 'Verificăm notele din versiunea veche…',
  held: 'Note vechi păstrate pe telefon',
  unreadable: 'Nu putem verifica notele vechi',
};

/** Notes of an older version are never shown: nobody knows whose they are. */
function OlderNotes({ notice: { kind }, onRetry }: { notice: LegacyJournalRecoveryNotice; onRetry(): void }) {
  const { copy } = useMobileCopy();
  // Past this line the kind is one of the keys of OLDER_NOTES. Only 'unreadable' gets a retry;
  // 'held' explains why the notes stay hidden, and 'checking' shows its title alone.
  if (kind === 'none') return null;
  return (
    <View accessibilityLiveRegion="polite" style={layout.card} testID="legacy-journal-recovery-notice">
      <FontScaleText style={type.strong}>{copy(OLDER_NOTES[kind])}</FontScaleText>
      {kind === 'held' && (
        <FontScaleText style={type.small}>
          {copy('Notele din versiunea veche sunt încă pe telefon. Nu le putem afișa până nu confirmăm cui aparțin.')}
        </FontScaleText>
      )}
      {kind === 'unreadable' && (
        <TextLink
          label={copy('Reîncearcă')}
          accessibilityLabel={copy('Reîncearcă verificarea notelor vechi')}
          onPress={onRetry}
        />
      )}
    </View>
  );
}

/**
 * Keyed by the states in which the journal has not been read. A new unread state needs a text
 * here.
 */
const WHY_NO_NOTES = {
  loading: 'Îți căutăm jurnalul…',
  offline: 'Nu ești conectat la internet acum.',
  error: 'Eroare la încărcare',
};

/**
 * Chooses between three views: a reason when nothing could be read, an empty list when the journal
 * was read and holds nothing, and otherwise the notes by day.
 */
function Days({ screen }: { screen: DailyLogState }) {
  const { copy } = useMobileCopy();
  const { dailyLogs, locations, legacyRecovery } = screen;
  // A failed refresh outranks the state, so an empty list after a failure is shown as an error and
  // not as an empty journal. With notes at hand it changes nothing here, since both early returns
  // ask for zero days.
  const state = screen.hasRefreshFailed ? 'error' : screen.state;
  const days = groupByDay(dailyLogs);
  if (days.length === 0 && !isRead(state)) {
    return (
      <View style={fieldLayout.group}>
        <FontScaleText style={type.muted}>{copy(WHY_NO_NOTES[state])}</FontScaleText>
        {state !== 'loading' && <Button variant="outline" label={copy('Încearcă din nou')} onPress={screen.refresh} />}
      </View>
    );
  }
  if (days.length === 0) {
    // With older notes on the phone, plain "no entries yet" would mislead, so the title says that
    // none is verified for this account.
    const hasOlderNotes = legacyRecovery.kind !== 'none';
    return (
      <WorkerListEmpty
        icon="document-text-outline"
        title={copy(hasOlderNotes ? 'Nicio notă verificată pentru acest cont' : 'Nicio înregistrare încă')}
        body={copy('Notează ce ai lucrat azi — rămâne salvat, chiar și fără internet.')}
      />
    );
  }
  // The count beside a day covers the notes loaded so far, so it can grow when older ones are
  // fetched.
  return days.map(({ dayKey, logs }) => (
    <View key={dayKey} style={fieldLayout.group}>
      <View style={layout.row}>
        <SectionLabel title={dayHeaderLabel(dayKey)} count={logs.length} />
        <View style={styles.rule} />
      </View>
      {logs.map((log) => (
        <LogCard key={log._id} log={log} projectName={nameOfLocation(locations, log.projectId)} />
      ))}
    </View>
  ));
}

/**
 * The rule takes the width that the day's label leaves free in its row.
 */
const styles = StyleSheet.create({
  call: { gap: 8 },
  rule: { flex: 1, height: 1, backgroundColor: INK_SURFACES.surfaceHair },
});
