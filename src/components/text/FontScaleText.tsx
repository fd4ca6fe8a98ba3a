import { createElement, type ReactNode, type Ref } from 'react';
import { Text, type TextProps, useWindowDimensions } from 'react-native';

export interface FontScaleTextProps extends TextProps {
  ref?: Ref<Text>;
}

/** A dot between two facts goes into the next line with the second one. */
const withoutLooseDots = (words: ReactNode) =>
  typeof words === 'string' ? words.replaceAll(' · ', ' ·\u00A0') : words;

/**
 * A text that Android measures anew when the worker changes the phone's font size. Where its lines are limited, larger
 * letters get more of them, so that as much can be read as with small ones: fewer fit into a line, and what stands
 * beside the text has grown as well.
 */
export function FontScaleText({ numberOfLines, children, ...props }: FontScaleTextProps) {
  const { fontScale } = useWindowDimensions();
  const { maxFontSizeMultiplier, allowFontScaling, adjustsFontSizeToFit, ellipsizeMode } = props;
  // Only a text that is cut at its end can be cut in a later line.
  const isFixed = allowFontScaling === false || adjustsFontSizeToFit || ellipsizeMode;
  const growth = isFixed ? 1 : Math.max(1, Math.min(fontScale, maxFontSizeMultiplier || fontScale));
  const lines = numberOfLines && Math.ceil(numberOfLines * growth ** 2);
  const words = Array.isArray(children) ? children.map(withoutLooseDots) : [withoutLooseDots(children)];
  return createElement(Text, { key: fontScale, numberOfLines: lines, ...props }, ...words);
}
