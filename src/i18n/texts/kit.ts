export const kitTexts = {
  Astăzi: 'Today',
  Ieri: 'Yesterday',
  Anulează: 'Cancel',
  Închide: 'Close',
  'Închide fereastra.': 'Closes the window.',
  Înapoi: 'Back',
  'Șterge căutarea': 'Clear the search',
  'Arată parola': 'Show password',
  'Ascunde parola': 'Hide password',

  'A apărut o eroare': 'Something went wrong',
  'Problema persistă': 'The problem persists',
  'Pentru a păstra datele locale, nu dezinstala aplicația și nu șterge datele ei.':
    'To keep the data on this phone, do not uninstall the app and do not clear its data.',
  'Încercați din nou': 'Try again',
  'Repornește aplicația': 'Restart the app',
  'Arată detalii': 'Show details',
  'Ascunde detalii': 'Hide details',
  'A apărut o eroare neașteptată.': 'An unexpected error occurred.',
  'A apărut o eroare neașteptată. Te rugăm să încerci din nou.': 'An unexpected error occurred. Please try again.',
  'A apărut o eroare neașteptată. Te rugăm să repornești aplicația.':
    'An unexpected error occurred. Please restart the app.',
  'Serverul nu a putut procesa cererea. Verifică conexiunea la internet și încearcă din nou.':
    'The server could not process the request. Check your internet connection and try again.',
  'Nu s-a putut conecta la server. Verifică conexiunea la internet.':
    'Could not connect to the server. Check your internet connection.',
  'Sesiunea a expirat. Te rugăm să te reconectezi.': 'Your session has expired. Please sign in again.',
  'Nu ai permisiunea să efectuezi această acțiune.': 'You do not have permission to do this.',

  'Gata! Tura a început': 'Done! Your shift has started',
  'Tura s-a încheiat': 'Your shift has ended',
  'Realizare deblocată!': 'Achievement unlocked!',
  'Nivel nou!': 'New level!',
  'Apasă pentru a continua': 'Tap to continue',
} as const;
