/*
 * Shows the worker's sites with a search field, filters and a detail modal. `useLocations` holds
 * all the state: the fields write the search and filter into it, `Body` picks what to show from
 * its result, and a press on a card stores the site's id, which comes back as `selected` and opens
 * the modal. Closing the modal sets that id to null again.
 */
import { StyleSheet, View } from 'react-native';
import { ProjectDetailModal } from '@/components/fieldWork/ProjectDetailModal';
import { WorkerListEmpty, WorkerListFilters, WorkerSearchField } from '@/components/list';
import { type } from '@/components/pageStyles';
import { ShimmerLoader } from '@/components/ShimmerLoader';
import { FontScaleText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useMobileCopy } from '@/i18n';
import { TabPage } from '../tabs/ToolPage';
import { LocationCard } from './LocationCard';
import { useLocations } from './useLocations';

/**
 * Serves both as the note under a ready list and as the body of the "nothing found" state, because
 * a search over a partial list cannot prove that a site does not exist.
 */
const PARTIAL = 'Lista este parțială. Căutarea include doar locațiile încărcate.';

/**
 * The hooks run in a child because an error boundary catches only what is thrown below it, not
 * what its own parent throws while rendering.
 */
export function ProjectsScreen() {
  return (
    <WorkerErrorBoundary>
      <ProjectsScreenContent />
    </WorkerErrorBoundary>
  );
}

function ProjectsScreenContent() {
  const { copy } = useMobileCopy();
  const locations = useLocations();
  const { selected } = locations;
  // `as const` keeps the keys as literals instead of plain strings, so the type checker can match
  // them with what `setFilter` accepts.
  const filters = [
    { key: 'all', label: copy('Toate') },
    { key: 'active', label: copy('Azi') },
    { key: 'scheduled', label: copy('Mâine') },
  ] as const;
  return (
    <>
      <TabPage
        title={copy('Locații')}
        subtitle={copy('Locurile tale de lucru. Detalii și traseu, la îndemână.')}
        keyboardDismissMode="on-drag"
        testID="locations-screen"
      >
        <WorkerSearchField
          onChangeText={locations.setSearch}
          placeholder={copy('Caută numele sau adresa')}
          value={locations.search}
        />
        <WorkerListFilters items={filters} onSelect={locations.setFilter} selected={locations.filter} />
        <Body locations={locations} />
        {locations.state === 'ready' && locations.isPartial && (
          <FontScaleText style={type.small}>{copy(PARTIAL)}</FontScaleText>
        )}
      </TabPage>
      <ProjectDetailModal
        isOpen={selected !== null}
        onClose={() => locations.select(null)}
        project={selected?.project}
        siteContext={selected}
      />
    </>
  );
}

/**
 * The order of the branches matters: `shown` and `hasSites` say something about the worker's sites
 * only once the state is ready, so loading and failure are dealt with first.
 */
function Body({ locations }: { locations: ReturnType<typeof useLocations> }) {
  const { copy } = useMobileCopy();
  const { state, isPartial, hasSites, shown } = locations;
  if (state === 'loading') {
    return (
      <View accessible accessibilityLabel={copy('Se încarcă locațiile…')} style={styles.bars}>
        {[1, 2, 3].map((bar) => (
          <ShimmerLoader key={bar} borderRadius={18} height={116} />
        ))}
      </View>
    );
  }
  // Every state other than loading and ready ends here, so an unread list is not presented as an
  // empty one.
  if (state !== 'ready') {
    return (
      <WorkerListEmpty
        icon="cloud-offline-outline"
        title={copy('Locațiile nu sunt disponibile')}
        body={copy('Nu putem confirma lista acum. Verifică conexiunea și sesiunea contului.')}
      />
    );
  }
  if (shown.length > 0) {
    return shown.map((site) => (
      <LocationCard key={site.project._id} data={site} onPress={() => locations.select(site.project._id)} />
    ));
  }
  // An empty partial list skips this branch: some sites may not have been loaded, so it would be
  // wrong to say that none were assigned.
  if (!hasSites && !isPartial) {
    return (
      <WorkerListEmpty
        icon="location-outline"
        title={copy('Locurile tale vor apărea aici')}
        body={copy('Când responsabilul îți atribuie o locație, găsești aici adresa și traseul.')}
      />
    );
  }
  return (
    <WorkerListEmpty
      icon="search-outline"
      title={copy('Nicio locație găsită')}
      body={copy(isPartial ? PARTIAL : 'Încearcă alt nume sau revino la toate locațiile.')}
      actionLabel={hasSites ? copy('Vezi toate locațiile') : undefined}
      onAction={() => {
        // Both are reset, since a search or a filter left behind could still hide every site.
        locations.setSearch('');
        locations.setFilter('all');
      }}
    />
  );
}

const styles = StyleSheet.create({ bars: { gap: 14 } });
