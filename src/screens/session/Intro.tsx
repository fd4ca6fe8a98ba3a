import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { TITLE_SCALE, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';

export function CentredTitle({ children, testID }: { children: ReactNode; testID?: string }) {
  return (
    <FontScaleText
      accessibilityRole="header"
      maxFontSizeMultiplier={TITLE_SCALE}
      style={[type.title, type.centred]}
      testID={testID}
    >
      {children}
    </FontScaleText>
  );
}

/** How a page begins that explains something to the worker. */
export function Intro({ icon, title, children }: { icon: IconName; title: string; children?: ReactNode }) {
  return (
    <View style={styles.intro}>
      <View style={styles.badge}>
        <Icon name={icon} size={30} color={GN_ACCENTS.lime} />
      </View>
      <CentredTitle>{title}</CentredTitle>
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
