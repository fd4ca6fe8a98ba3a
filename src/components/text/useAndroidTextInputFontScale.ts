import { type RefObject, useEffect, useRef } from 'react';
import { type TextInput, type TextStyle, useWindowDimensions } from 'react-native';

/** Android leaves the text of an input at its old size when the font scale changes, until the size is set again. */
export function useAndroidTextInputFontScale(
  style: Pick<TextStyle, 'fontSize' | 'lineHeight'>,
): RefObject<TextInput | null> {
  const input = useRef<TextInput>(null);
  const { fontScale } = useWindowDimensions();
  const { fontSize, lineHeight } = style;
  const seenScale = useRef(fontScale);

  useEffect(() => {
    if (fontScale === seenScale.current) return;
    seenScale.current = fontScale;
    if (!isPositive(fontScale) || !isPositive(fontSize)) return;
    const frame = requestAnimationFrame(() => {
      input.current?.setNativeProps({
        style: { fontSize, ...(Number.isFinite(lineHeight) && { lineHeight }) },
      });
    });
    return () => cancelAnimationFrame(frame);
  }, [fontScale, fontSize, lineHeight]);

  return input;
}

function isPositive(value: unknown): boolean {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}
