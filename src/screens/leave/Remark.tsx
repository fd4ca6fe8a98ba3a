/*
 * Draws an icon beside a title, with optional text and actions under it. Callers pass the title
 * and text already looked up, since they are shown as given.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { TONES, type ToneName } from '@/theme/ink';

interface RemarkProps {
  icon: IconName;
  tone?: ToneName;
  title: string;
  text?: string;
  /** What the worker can do about it. */
  children?: ReactNode;
}

/** The state of something, said aloud when it changes. */
export function Remark({ icon, tone = 'neutral', title, text, children }: RemarkProps) {
  // The double negation matters for an empty text: a bare string directly inside a View is an
  // error in React Native, while false draws nothing.
  return (
    <View accessibilityLiveRegion="polite" style={styles.remark}>
      <Icon name={icon} size={22} color={TONES[tone].base} />
      <View style={layout.grow}>
        <FontScaleText style={type.strong}>{title}</FontScaleText>
        {!!text && <FontScaleText style={type.small}>{text}</FontScaleText>}
        {children}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({ remark: { flexDirection: 'row', gap: 12 } });
