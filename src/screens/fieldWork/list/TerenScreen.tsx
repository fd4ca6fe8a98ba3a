/*
 * Puts the field list screen together: `useFieldList` supplies the state, `planFieldRows` groups
 * the visible rows into sections, and the list parts and cards draw them. One `screen` object is
 * passed down to the header, the empty message and the footer, so a filter or search change there
 * comes back as new `rows` and a new plan. Without a session, the whole list gives way to a notice
 * leading to the login route.
 */
import { router } from 'expo-router';
import { useMemo } from 'react';
import { RefreshControl, SectionList } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { CentredNotice } from '@/components/hours/CentredNotice';
import { IconControl } from '@/components/IconControl';
import { Page, PageFrame } from '@/components/Page';
import { SectionLabel } from '@/components/SectionLabel';
import { useMobileCopy } from '@/i18n';
import { planFieldRows } from '@/services/fieldWork/fieldPlan';
import { officeTime } from '@/utils/time';
import { AboveList, BelowList, InPlaceOfList } from './ListParts';
import { listSubtitle } from './listRules';
import { SubjectCard } from './SubjectCard';
import { useFieldList } from './useFieldList';

/** All that the office has handed the worker, as a plan of the day. It opens from the phone's copy. */
export function TerenScreen() {
  const { copy } = useMobileCopy();
  const { bottom } = useSafeAreaInsets();
  const screen = useFieldList();
  // `SectionList` expects each section's items under `data`, so `{ label, rows: [a, b] }` becomes
  // `{ label, data: [a, b] }`. The clock is read when `screen.rows` changes, not on each render,
  // which keeps the sections stable between changes.
  const sections = useMemo(
    () => planFieldRows(screen.rows, officeTime.now()).map(({ rows, ...section }) => ({ ...section, data: rows })),
    [screen.rows],
  );

  // This return must stay below the hooks: React needs them called in the same order whether or
  // not there is a session.
  if (!screen.hasSession) {
    return (
      <Page subtitle={copy('Sesiunea nu este disponibilă')} title={copy('Lucrări și cereri')}>
        <CentredNotice
          body={copy(
            'Ai ieșit din cont pe telefonul ăsta. Cere biroului un link nou; după ce îl deschizi, vezi din nou ce ai de lucru.',
          )}
          icon="lock-closed-outline"
          title={copy('Sesiunea nu este disponibilă')}
        >
          <Button label={copy('Mergi la intrare')} onPress={() => router.replace('/(auth)/login')} />
        </CentredNotice>
      </Page>
    );
  }
  const refreshButton = (
    <IconControl
      accessibilityLabel={copy('Actualizează')}
      icon="refresh"
      isBusy={screen.isBusy}
      onPress={screen.refresh}
    />
  );
  // Keys join type and id because an id is only assumed unique within its type; `task:7` and
  // `site:7` stay apart. The header is passed as an element, not an inline component, so the
  // search field is not remounted and does not lose focus as the worker types. Header and footer
  // stay around the empty message, leaving the filter within reach when nothing matches. With a
  // bottom inset of 34, the padding is 58.
  return (
    <PageFrame
      action={refreshButton}
      subtitle={copy(listSubtitle(screen))}
      testID="field-list"
      title={copy('Lucrări și cereri')}
    >
      <SectionList
        contentContainerStyle={[fieldLayout.page, { gap: 0, paddingTop: 8, paddingBottom: bottom + 24 }]}
        keyboardShouldPersistTaps="handled"
        keyExtractor={({ subject }) => `${subject.subjectType}:${subject.subjectId}`}
        ListEmptyComponent={<InPlaceOfList screen={screen} />}
        ListFooterComponent={<BelowList screen={screen} />}
        ListHeaderComponent={<AboveList screen={screen} />}
        refreshControl={<RefreshControl onRefresh={screen.refresh} refreshing={screen.isRefreshing} />}
        renderItem={({ item }) => <SubjectCard pending={screen.pending} snapshot={item} />}
        renderSectionHeader={({ section }) => <SectionLabel title={copy(section.label)} />}
        sections={sections}
        stickySectionHeadersEnabled={false}
      />
    </PageFrame>
  );
}
