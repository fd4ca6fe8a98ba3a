import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { type PressableProps, StyleSheet, View } from 'react-native';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useMobileCopy } from '@/i18n';
import { goBack } from './goBack';
import type { IconName } from './Icon';
import { IconControl } from './IconControl';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

export interface ScreenHeaderProps {
  /** None where it stands large below. */
  title?: string;
  /** Below the title. */
  detail?: string;
  /** The phone's Back key does the same. */
  onBack?: () => void;
  /** Under the arrow, where it leads to a named place. */
  backLabel?: string;
  backIcon?: IconName;
  /** Nobody leaves while something is sent from here. */
  isSending?: boolean;
  /** At the right. */
  action?: ReactNode;
}

/** The way back and the name of a page that lies on top of another. It stays while the page scrolls. */
export function ScreenHeader({
  title,
  detail,
  onBack = goBack,
  backLabel,
  backIcon,
  isSending,
  action,
}: ScreenHeaderProps) {
  useBackKeyWhile(true, () => isSending || onBack());
  return (
    <View style={styles.header}>
      <BackButton disabled={isSending} icon={backIcon} label={backLabel} onPress={onBack} />
      <View style={layout.grow}>
        {/* It stands still above the page, and must leave it some room. */}
        {!!title && (
          <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={1.2} style={[type.heading, styles.title]}>
            {title}
          </FontScaleText>
        )}
        {!!detail && (
          <FontScaleText maxFontSizeMultiplier={1.4} style={type.small}>
            {detail}
          </FontScaleText>
        )}
      </View>
      {action}
    </View>
  );
}

export function BackButton({ icon = 'arrow-back', ...props }: PressableProps & { icon?: IconName; label?: string }) {
  const { copy } = useMobileCopy();
  return <IconControl accessibilityLabel={props.label ?? copy('Înapoi')} icon={icon} {...props} />;
}

/** For pages that are also a step of the way in, where nothing lies behind them. */
export const WayBack = () => (router.canGoBack() ? <ScreenHeader /> : null);

const styles = StyleSheet.create({
  /** The arrow itself stands above the edge of what is below it. */
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 4,
    minHeight: 60,
    paddingLeft: 8,
    paddingRight: 20,
    paddingVertical: 6,
  },
  title: { fontSize: 21, lineHeight: 28 },
});
