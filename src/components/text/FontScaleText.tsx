import type { Ref } from 'react';
import { Text, type TextProps, useWindowDimensions } from 'react-native';

export interface FontScaleTextProps extends TextProps {
  ref?: Ref<Text>;
}

/**
 * A text that Android measures anew when the worker changes the phone's font size. Where its lines are limited, larger
 * letters get more of them, so that as much can be read as with small ones: fewer fit into a line, and what stands
 * beside the text has grown as well.
 */
export function FontScaleText({ numberOfLines, ...props }: FontScaleTextProps) {
  const { fontScale } = useWindowDimensions();
  const { maxFontSizeMultiplier, allowFontScaling, adjustsFontSizeToFit, ellipsizeMode } = props;
  // Only a text that is cut at its end can be cut in a later line.
  const isFixed = allowFontScaling === false || adjustsFontSizeToFit || ellipsizeMode;
  const growth = isFixed ? 1 : Math.max(1, Math.min(fontScale, maxFontSizeMultiplier || fontScale));
  const lines = numberOfLines && Math.ceil(numberOfLines * growth ** 2);
  return <Text key={fontScale} numberOfLines={lines} {...props} />;
}
