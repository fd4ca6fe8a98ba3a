/*
 * Provides the card and row that the profile menus are built from, and the worker's own list of
 * work screens. A row takes its title as a lookup key and translates it itself, so callers pass
 * the raw text. The work section turns a fixed table into such rows, each opening its route.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { IconName } from '@/components/Icon';
import { ListRow } from '@/components/list';
import { openScreen } from '@/components/openScreen';
import { layout } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { useMobileCopy } from '@/i18n';

export function MenuCard({ children }: { children: ReactNode }) {
  return <View style={[layout.card, styles.card]}>{children}</View>;
}

interface MenuRowProps {
  icon: IconName;
  /** Looked up here. */
  title: string;
  /**
   * Shown as given, without the lookup the title gets, so a caller with translatable text must
   * translate it first.
   */
  detail?: string;
  /**
   * Set by the caller, because a row cannot tell its own place in the card.
   */
  isLast?: boolean;
  onPress: () => void;
}

export function MenuRow({ icon, title, ...row }: MenuRowProps) {
  const { copy } = useMobileCopy();
  return <ListRow dark tone="neutral" ion={icon} title={copy(title)} detailPlacement="below" {...row} />;
}

/**
 * The literal types let each icon be checked against IconName. Routes also serve as React keys, so
 * no route may appear twice.
 */
const WORK = [
  { title: 'Orele mele', icon: 'time-outline', route: '/ore' },
  { title: 'Munca mea pe șantier', icon: 'briefcase-outline', route: '/teren' },
  { title: 'Contestațiile mele', icon: 'chatbubbles-outline', route: '/contestatii' },
  { title: 'Concediile mele', icon: 'calendar-outline', route: '/concedii' },
  { title: 'Materialele mele', icon: 'cube-outline', route: '/materiale' },
  { title: 'Siguranță · SSM și EIP', icon: 'shield-checkmark-outline', route: '/siguranta' },
  { title: 'Documente de confirmat', icon: 'document-text-outline', route: '/documente-teren' },
] as const;

export function WorkSection() {
  const { copy } = useMobileCopy();
  // The route is split off because MenuRow takes no such prop. With seven entries, the row at
  // place 6 is the last one.
  return (
    <View>
      <SectionLabel title={copy('MUNCA MEA')} />
      <MenuCard>
        {WORK.map(({ route, ...row }, place) => (
          <MenuRow key={route} {...row} isLast={place === WORK.length - 1} onPress={() => openScreen(route)} />
        ))}
      </MenuCard>
    </View>
  );
}

const styles = StyleSheet.create({ card: { paddingHorizontal: 16, paddingVertical: 4 } });
