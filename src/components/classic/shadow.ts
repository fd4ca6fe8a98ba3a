/*
 * Maps five values to one style carrying both the shadow properties and elevation, without
 * sideways offset.
 */
import type { ViewStyle } from 'react-native';

export function shadow(color: string, offsetY: number, opacity: number, blur: number, elevation: number): ViewStyle {
  return {
    shadowColor: color,
    shadowOffset: { width: 0, height: offsetY },
    shadowOpacity: opacity,
    shadowRadius: blur,
    elevation,
  };
}
