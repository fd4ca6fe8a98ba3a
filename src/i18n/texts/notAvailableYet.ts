/** Goes with the component of the same name. */
export const notAvailableYetTexts = {
  'Încă nu este disponibil în această versiune.': 'Not available in this version yet.',

  Diagnostic: 'Diagnostics',
  'Stare automatizare': 'Automation status',
  Automatizare: 'Automation',
  Materiale: 'Materials',
} as const;
