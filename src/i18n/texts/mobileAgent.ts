/**
 * Maps Romanian interface strings to English for deleted, voice-note and photo labels.
 */
export const mobileAgentTexts = {
  '[șters conform politicii de retenție]': '[deleted under the retention policy]',
  'Notă vocală': 'Voice note',
  'Dovadă foto': 'Photo proof',
  'Fotografie de la lucrător': 'Photo from the worker',
};
