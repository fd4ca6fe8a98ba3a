/*
 * Supplies what surrounds or replaces the rows of the field list: the controls and notices above
 * them, the message shown when there are none, and the paging button and limit note below. The
 * three components take the same `FieldList` object, so search text, filter and sync state live in
 * the hook behind it, and a press here either calls back into that object or opens another route.
 * Error, banner and empty-state wording is chosen in `listRules` and translated here through
 * `copy`.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { OutboxStopped } from '@/components/fieldWork/OutboxStopped';
import { Banner, fieldLayout } from '@/components/fieldWork/pieces';
import { BusyNotice } from '@/components/hours/CentredNotice';
import { DoorRow } from '@/components/hours/DoorRow';
import { WorkerListEmpty, WorkerListFilters, WorkerSearchField } from '@/components/list';
import { type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { FIELD_SUBJECT_SECTIONS } from '@/services/fieldWork/fieldSubjects';
import { isRead } from '@/services/foundation/readState';
import { emptyState, errorText, type FieldFilter, MOST_SUBJECTS, syncBanner } from './listRules';
import type { FieldList } from './useFieldList';

export function AboveList({ screen }: { screen: FieldList }) {
  const { copy } = useMobileCopy();
  // Both can be set at once: `syncBanner` yields to an error only in its last case, so a `partial`
  // sync with `hasFailed` set shows the server warning and the partial notice together.
  const [error, banner] = [errorText(screen), syncBanner(screen)];
  const { review } = screen;
  // `open=refused` in the route unfolds the stopped entries; with another value, or none, they are
  // folded.
  const { open } = useLocalSearchParams();
  // The count waits until the copy is read and the list is whole, because a number taken from part
  // of it could be too low. `site` gets no chip of its own, but such rows still pass the `all`
  // filter.
  const filters: { key: FieldFilter; label: string }[] = [
    {
      key: 'attention',
      label:
        isRead(screen.state) && !screen.isPartial
          ? copy('De verificat ({{count}})', { count: screen.attentionCount })
          : copy('De verificat'),
    },
    { key: 'all', label: copy('Toate') },
    ...FIELD_SUBJECT_SECTIONS.filter(({ type }) => type !== 'site').map(({ type, label }) => ({
      key: type,
      label: copy(label),
    })),
  ];
  // The `!!` turns a row count of 0 into false; a bare 0 would become a child of `View`, and React
  // Native refuses text outside a text component. `encodeURIComponent` keeps a task id containing
  // `&` or `?` from breaking the query string.
  return (
    <View style={styles.stack}>
      <WorkerSearchField
        onChangeText={screen.setSearch}
        placeholder={copy('Caută în lucrări și cereri')}
        value={screen.search}
      />
      {!!review.answer?.rows.length && (
        <DoorRow
          icon="checkmark-done"
          route="/verificare"
          title={copy('De verificat · {{count}}', { count: review.answer.rows.length })}
        />
      )}
      {error && <Banner icon="cloud-offline-outline" isWarning text={copy(error)} />}
      {banner && <Banner icon="information-circle-outline" text={copy(banner)} />}
      <OutboxStopped isFolded={open !== 'refused'} actions={screen.stopped} onRetry={screen.retryStopped} />
      <OutboxStopped actions={screen.waitingProblems} noun="request" onRetry={screen.retryStopped} />
      {screen.leftNotes?.map(({ taskId, note }) => (
        <DoorRow
          key={taskId}
          detail={note}
          icon="create-outline"
          route={`/teren-detaliu?subjectType=task&subjectId=${encodeURIComponent(taskId)}`}
          title={copy('Ce ai pregătit pentru o lucrare nu a ajuns la birou.')}
        />
      ))}
      <WorkerListFilters items={filters} onSelect={screen.setFilter} selected={screen.filter} />
      <View style={fieldLayout.pair}>
        <Button
          icon="warning-outline"
          label={copy('Raportează problemă')}
          onPress={() => router.push('/teren-problema')}
          size="sm"
          isHalf
          variant="secondary"
        />
        <Button
          icon="cube-outline"
          label={copy('Cere materiale')}
          onPress={() => router.push('/materiale')}
          size="sm"
          isHalf
          variant="secondary"
        />
      </View>
    </View>
  );
}

export function InPlaceOfList({ screen }: { screen: FieldList }) {
  const { copy } = useMobileCopy();
  // Loading has to be ruled out first, since `emptyState` does not look at `isLoading` and would
  // word a verdict on a copy that is still unread.
  if (screen.isLoading) return <BusyNotice text={copy('Se deschide copia locală…')} />;
  // `action.does` is the name of a method on `screen`, either `showAll` or `refresh`. With no
  // action, both the label and the handler come out undefined.
  const { title, body, action } = emptyState(screen);
  return (
    <View style={styles.empty}>
      <WorkerListEmpty
        actionLabel={action && copy(action.label)}
        body={copy(body)}
        icon={screen.search.trim() ? 'search-outline' : 'file-tray-outline'}
        onAction={action && screen[action.does]}
        title={copy(title)}
      />
    </View>
  );
}

/**
 * The next page is fetched with the same `refresh` as the header button uses. The limit note tests
 * the unfiltered `list`: 499 saved subjects show nothing, 500 show it even if the filter leaves
 * two rows. Its text spells out 500, so it must change along with `MOST_SUBJECTS`.
 */
export function BelowList({ screen }: { screen: FieldList }) {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.stack}>
      {screen.sync === 'partial' && (
        <Button
          isBusy={screen.isBusy}
          isDisabled={!screen.isOnline}
          label={copy('Încarcă următoarea pagină')}
          onPress={screen.refresh}
          variant="outline"
        />
      )}
      {screen.list.length >= MOST_SUBJECTS && (
        <CopyText style={type.small}>Sunt afișate cel mult 500 de elemente salvate pe telefon.</CopyText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ stack: { gap: 12, paddingBottom: 12 }, empty: { paddingVertical: 20 } });
