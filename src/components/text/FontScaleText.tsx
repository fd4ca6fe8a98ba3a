import type { Ref } from 'react';
import { Text, type TextProps, useWindowDimensions } from 'react-native';

export interface FontScaleTextProps extends TextProps {
  ref?: Ref<Text>;
}

/** A text that Android measures anew when the worker changes the phone's font size. */
export function FontScaleText(props: FontScaleTextProps) {
  const { fontScale } = useWindowDimensions();
  return <Text key={fontScale} {...props} />;
}
