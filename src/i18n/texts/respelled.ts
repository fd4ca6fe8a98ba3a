/** Source texts written without diacritics or in English: the Romanian shown differs from them too. */
export const respelledTexts: Readonly<Record<string, { ro: string; en: string }>> = {
  'A aparut o eroare la deschiderea linkului': {
    ro: 'A apărut o eroare la deschiderea linkului.',
    en: 'The link could not be opened.',
  },
  'Incarca imagini existente': { ro: 'Încarcă imagini existente', en: 'Upload existing images' },
  TIMELINE: { ro: 'CRONOLOGIE', en: 'TIMELINE' },
  REPLAY: { ro: 'REDARE', en: 'REPLAY' },
  // The word alone is the button that asks for directions.
  'Traseu parcurs': { ro: 'Traseu', en: 'Trail' },
  // The word alone is what a machine is, also after its repair.
  'Starea defectului': { ro: 'Defect', en: 'Defect' },
  'Se inregistreaza activitatea...': { ro: 'Se înregistrează activitatea…', en: 'Recording activity…' },
  pasi: { ro: 'pași', en: 'steps' },
  'INREGISTRARE ACTIVA': { ro: 'ÎNREGISTRARE ACTIVĂ', en: 'RECORDING ACTIVE' },
  PASI: { ro: 'PAȘI', en: 'STEPS' },
  INCREDERE: { ro: 'ÎNCREDERE', en: 'CONFIDENCE' },
  'Navigare pontaj': { ro: 'Pontaj', en: 'Time clock' },
};
