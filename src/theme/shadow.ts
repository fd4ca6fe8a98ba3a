/** A shadow below a surface, to be merged into its style. */
export function shadow(color: string, offsetY: number, opacity: number, blur: number, elevation: number) {
  return {
    shadowColor: color,
    shadowOffset: { width: 0, height: offsetY },
    shadowOpacity: opacity,
    shadowRadius: blur,
    elevation,
  } as const;
}
