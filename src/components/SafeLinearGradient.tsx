import type { ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { INK_SURFACES } from '@/theme/ink';

interface SafeLinearGradientProps {
  colors: readonly string[];
  /** Taken as a gradient takes them; a plain fill has no direction. */
  start?: unknown;
  end?: unknown;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
}

/** Stands where a gradient could: a plain fill with its first colour, which costs a cheap phone nothing. */
export function SafeLinearGradient({ colors, style, children }: SafeLinearGradientProps) {
  return <View style={[{ flex: 1, backgroundColor: colors[0] || INK_SURFACES.pageBg }, style]}>{children}</View>;
}

export default SafeLinearGradient;
