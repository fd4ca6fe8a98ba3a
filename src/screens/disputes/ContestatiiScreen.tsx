/*
 * Shows a worker's disputes: notices about those still on the phone first, then the list from the
 * server, split into open and settled ones. One hook supplies both sources, and the two are shown
 * independently, so a failed list does not hide what waits in the queue. A refused dispute is
 * opened for correction through the `corrects` parameter of the address, which is matched against
 * the refused ones and then cleared. The form for it lies beside the page and stays until it is
 * closed.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { useEffect, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { OutboxStopped } from '@/components/fieldWork/OutboxStopped';
import { Heading } from '@/components/Heading';
import { DayDisputeModal } from '@/components/hours/DayDisputeModal';
import { ListRow, WorkerListEmpty } from '@/components/list';
import { Page } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useMobileCopy } from '@/i18n';
import { describeRefused } from '@/services/refusals';
import type { PendingSubmission } from '@/services/submissions';
import { GN_ACCENTS } from '@/theme/ink';
import { useHoursHistory } from '../hours/useHoursHistory';
import { DisputeCard } from './DisputeCard';
import { type DisputeRow, isBeingHandled } from './disputeRows';
import { useDisputes } from './useDisputes';

/**
 * The content is a component of its own so that the boundary also catches what its hooks throw. A
 * boundary does not catch errors of the component that renders it.
 */
export function ContestatiiScreen() {
  return (
    <WorkerErrorBoundary>
      <ContestatiiScreenContent />
    </WorkerErrorBoundary>
  );
}

function ContestatiiScreenContent() {
  const { copy } = useMobileCopy();
  // The submission itself is kept, not its id, so the form stays open with its content even when
  // the queue no longer lists it as refused.
  const [corrected, setCorrected] = useState<PendingSubmission<'dispute'> | null>(null);
  const { isSignedIn, list, waitingCount, refused, ownerlessCount, isQueueUnreadable } = useDisputes();
  const { corrects } = useLocalSearchParams();
  // The parameter can arrive before the queue has been read. Then nothing is found and the
  // parameter stays, and the effect runs again once the refused disputes are there.
  useEffect(() => {
    const asked = refused?.find(({ id }) => id === corrects);
    if (!asked) return;
    // Without this, the next change of the refused list would open the form again after the worker
    // had closed it. It also lets the same dispute be asked for a second time.
    router.setParams({ corrects: undefined });
    setCorrected(asked);
  }, [corrects, refused]);
  // The counts are numbers or undefined, and `!!` makes them booleans: React Native fails on a
  // bare 0 that is rendered outside a text component.
  return (
    <>
      <Page
        title={copy('Contestații')}
        subtitle={copy('Orele tale contează. Cere o verificare și urmărește răspunsul.')}
      >
        {!isSignedIn && <CopyText style={type.muted}>Intră în cont pentru a vedea contestațiile.</CopyText>}
        {!!waitingCount && (
          <FontScaleText style={type.warning}>
            {copy('{{count}} contestații salvate pe telefon așteaptă trimiterea.', { count: waitingCount })}
          </FontScaleText>
        )}
        <OutboxStopped actions={refused?.map(describeRefused)} noun="request" />
        {!!ownerlessCount && (
          <FontScaleText style={type.muted}>
            {copy(
              '{{count}} cereri vechi fără identitate verificabilă sunt păstrate pentru asistență. Nu le trimitem din alt cont.',
              { count: ownerlessCount },
            )}
          </FontScaleText>
        )}
        {isQueueUnreadable && (
          <CopyText accessibilityRole="alert" style={type.warning}>
            Coada locală nu poate fi citită. Nu înlocuim cererile salvate; verifică spațiul telefonului.
          </CopyText>
        )}
        {isSignedIn && <DisputeList list={list} />}
      </Page>
      {corrected && <Correction refused={corrected} onClose={() => setCorrected(null)} />}
    </>
  );
}

/**
 * Mounted only while a dispute is being corrected, so this use of the hours history lasts no
 * longer than that. The form is therefore open from the start, and closing it means unmounting it.
 */
function Correction(form: { refused: PendingSubmission<'dispute'>; onClose: () => void }) {
  const { visits } = useHoursHistory();
  return <DayDisputeModal {...form} isOpen visits={visits} />;
}

const openCalendar = () => router.push('/calendar');

/**
 * The order of the cases matters. An error is handled before the state is looked at, so a list
 * that could not be read is never presented as empty. Loading, offline and empty follow, and what
 * is left has rows to show.
 */
function DisputeList({ list }: Pick<ReturnType<typeof useDisputes>, 'list'>) {
  const { copy } = useMobileCopy();
  const { rows, state, isLoadingMore } = list;
  const isLoading = state === 'loading';
  if (list.error) {
    return (
      <>
        <Heading text={copy('A apărut o eroare')} />
        <CopyText accessibilityRole="alert" style={type.warning}>
          Contestațiile nu pot fi verificate acum. Asta nu înseamnă că nu ai niciuna.
        </CopyText>
        <Button label={copy('Încercați din nou')} onPress={list.retry} />
      </>
    );
  }
  // Both cases share one box, but the spinner belongs to loading alone: offline there is nothing
  // under way to wait for.
  if (isLoading || state === 'offline') {
    return (
      <View style={styles.waiting}>
        {isLoading && <ActivityIndicator color={GN_ACCENTS.steel} size="large" />}
        <CopyText style={[type.muted, type.centred]}>
          {isLoading ? 'Îți căutăm contestațiile…' : 'Nu ești conectat la internet acum.'}
        </CopyText>
      </View>
    );
  }
  if (state === 'empty') {
    return (
      <WorkerListEmpty
        icon="chatbubble-ellipses-outline"
        title={copy('Ai un pontaj de corectat?')}
        body={copy(
          'Nu ai contestații trimise. Alege ziua, spune ce nu este corect, iar responsabilul îți va răspunde aici.',
        )}
        actionLabel={copy('Verifică o zi')}
        onAction={openCalendar}
      />
    );
  }
  // Both sections filter the same rows with one test and its opposite, so each row stands in
  // exactly one of them. A row with an unknown status lands among the open ones. While more rows
  // load, the button stays in place but is disabled, its label giving way to a spinner.
  return (
    <>
      <View style={[layout.card, styles.shortcut]}>
        <ListRow dark isLast ion="calendar-outline" title={copy('Verifică o zi')} onPress={openCalendar} />
      </View>
      <Section title={copy('În lucru')} rows={rows.filter(isBeingHandled)} />
      <Section title={copy('Rezolvate')} rows={rows.filter((row) => !isBeingHandled(row))} />
      {(list.hasMore || isLoadingMore) && (
        <Button
          variant="outline"
          label={isLoadingMore ? undefined : copy('Mai multe contestații')}
          accessibilityLabel={copy('Mai multe contestații')}
          aria-busy={isLoadingMore}
          isDisabled={isLoadingMore}
          onPress={list.loadMore}
        >
          {isLoadingMore && <ActivityIndicator color={GN_ACCENTS.steel} />}
        </Button>
      )}
    </>
  );
}

/**
 * An empty section disappears together with its heading, so no heading counts zero rows.
 */
function Section({ title, rows }: { title: string; rows: readonly DisputeRow[] }) {
  if (rows.length === 0) return null;
  return (
    <>
      <SectionLabel title={title} count={rows.length} />
      {rows.map((row) => (
        <DisputeCard key={row._id} row={row} />
      ))}
    </>
  );
}

const styles = StyleSheet.create({
  waiting: { alignItems: 'center', gap: 16, paddingVertical: 32 },
  shortcut: { paddingVertical: 4 },
});
