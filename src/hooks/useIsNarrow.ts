import { useWindowDimensions } from 'react-native';

/** Whether the letters are so large for this screen that nothing fits side by side within its margins. */
export function useIsNarrow(margins: number): boolean {
  const { width, fontScale } = useWindowDimensions();
  return (width - margins) / fontScale < 240;
}
