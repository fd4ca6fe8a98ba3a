export const kitTexts = {
  'Încearcă din nou': 'Try again',
} as const;
