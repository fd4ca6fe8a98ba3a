/** Goes with the component of the same name. */
export const notAvailableYetTexts = {
  'Încă nu este disponibil în această versiune.': 'Not available in this version yet.',

  Autentificare: 'Sign in',
  'Jurnal zilnic': 'Daily log',
  Diagnostic: 'Diagnostics',
  Acasă: 'Home',
  Pontaj: 'Attendance',
  'Locații de lucru': 'Work sites',
  'Stare automatizare': 'Automation status',
  Automatizare: 'Automation',
  Cantități: 'Quantities',
  Invitație: 'Invitation',
  'Pontaj la punct fix': 'Attendance kiosk',
  Materiale: 'Materials',
  Informare: 'Notice',
  Ghid: 'Guide',
  Permisiuni: 'Permissions',
  Termeni: 'Terms',
  'Acord de localizare': 'Location consent',
} as const;
