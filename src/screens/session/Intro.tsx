import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { PageTitle } from '@/components/Heading';
import { Icon, type IconName } from '@/components/Icon';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';

/** How a page begins that explains something to the worker. */
export function Intro({ icon, title, children }: { icon: IconName; title: string; children?: ReactNode }) {
  return (
    <View style={styles.intro}>
      <View style={styles.badge}>
        <Icon name={icon} size={30} color={GN_ACCENTS.lime} />
      </View>
      <PageTitle isCentred text={title} />
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  intro: { alignItems: 'center', gap: 8, marginBottom: 4 },
  badge: {
    width: 60,
    height: 60,
    borderRadius: 30,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
});
