import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { goBack } from './goBack';
import { Icon } from './Icon';
import { FontScaleText } from './text';

interface ScreenHeaderProps {
  title: string;
  /** The phone's Back key does the same. */
  onBack?: () => void;
  /** At the right of the title. */
  children?: ReactNode;
}

/** The way back and the name of a page that lies on top of another. */
export function ScreenHeader({ title, onBack = goBack, children }: ScreenHeaderProps) {
  useBackKeyWhile(true, onBack);
  return (
    <View style={styles.header}>
      <BackArrow onPress={onBack} />
      <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={1.6} style={styles.title}>
        {title}
      </FontScaleText>
      {children}
    </View>
  );
}

function BackArrow({ onPress }: { onPress: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={copy('Înapoi')}
      onPress={onPress}
      style={({ pressed }) => [styles.back, pressed && styles.pressed]}
    >
      <Icon name="chevron-back" size={24} color={INK_SURFACES.text} />
    </Pressable>
  );
}

/** For pages that are also a step of the way in, where nothing lies behind them. */
export const WayBack = () => (router.canGoBack() ? <BackArrow onPress={goBack} /> : null);

const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 64,
    paddingHorizontal: 16,
    paddingVertical: 8,
  },
  back: {
    width: 48,
    height: 48,
    borderRadius: 18,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surface,
  },
  pressed: { opacity: 0.7 },
  title: {
    flex: 1,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 21,
    lineHeight: 28,
    color: INK_SURFACES.text,
  },
});
