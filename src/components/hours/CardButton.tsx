import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { decorative } from '../Icon';
import { LiquidPressable } from '../LiquidPressable';
import { look } from './look';

interface CardButtonProps {
  /** Says all that the card shows. */
  label: string;
  hint: string;
  onPress?: () => void;
  /** Lies behind the content. */
  glow?: ReactNode;
  testID?: string;
  children: ReactNode;
}

/** A card that is read out as one, and is a button when it leads somewhere. */
export function CardButton({ label, hint, onPress, glow, testID, children }: CardButtonProps) {
  const card = { accessibilityLabel: label, style: look.card, testID };
  const content = (
    <>
      {glow}
      <View {...decorative} style={styles.content}>
        {children}
      </View>
    </>
  );
  return onPress ? (
    <LiquidPressable {...card} accessibilityHint={hint} intensity={0.35} onPress={onPress}>
      {content}
    </LiquidPressable>
  ) : (
    <View {...card} accessible role="group">
      {content}
    </View>
  );
}

const styles = StyleSheet.create({ content: { gap: 14 } });
