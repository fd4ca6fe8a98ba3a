export const kitTexts = {
  Astăzi: 'Today',
  Ieri: 'Yesterday',
} as const;
