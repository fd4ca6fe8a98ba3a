/*
 * Centred opening block of an explaining page: a badge with the icon, the title under it, then
 * whatever children the caller passes, which sit in the same spaced column and may be left out.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { PageTitle } from '@/components/Heading';
import type { IconName } from '@/components/Icon';
import { IconBadge } from '@/components/list/ListRow';

/** How a page begins that explains something to the worker. */
export function Intro({ icon, title, children }: { icon: IconName; title: string; children?: ReactNode }) {
  return (
    <View style={styles.intro}>
      <IconBadge ion={icon} size={60} tone="ink" />
      <PageTitle isCentred text={title} />
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  intro: { alignItems: 'center', gap: 8, marginBottom: 4 },
});
