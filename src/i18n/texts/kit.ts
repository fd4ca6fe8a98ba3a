/**
 * Maps Romanian interface sentences to their English wording, covering errors, shift and GPS
 * check-in, connection loss, sign-out and the camera check. The Romanian sentence is itself the
 * key, so a lookup needs the exact text, diacritics and punctuation included: 'Încercați din nou'
 * and 'Încearcă din nou' are separate entries although both give 'Try again'. Names in double
 * braces must be spelled the same in key and value, or the English text loses its value.
 * {{project}} after 'work area' has no space before it, so the inserted text must bring its own
 * separator. The const assertion keeps keys and values as readonly literal types, at compile time
 * only.
 */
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

  'CONTINUĂ SĂ ȚII...': 'KEEP HOLDING...',

  'GPS dezactivat': 'GPS is off',
  'Activează GPS-ul pentru a te putea ponta. Avem nevoie de locația ta pentru verificare.':
    'Turn on GPS to check in. We need your location to check it.',
  'Setări > Locație > Activează': 'Settings > Location > Turn on',
  'Deschide setări': 'Open settings',
  'Permisiune GPS necesară': 'GPS permission needed',
  'Aplicația are nevoie de acces la locație pentru pontaj. Te rugăm să permiți accesul în setări.':
    'The app needs access to your location for attendance. Please allow it in settings.',
  'Setări > Aplicații > {{app}} > Permisiuni > Locație': 'Settings > Apps > {{app}} > Permissions > Location',
  'Locație indisponibilă': 'Location unavailable',
  'Nu am putut determina locația. Ieși afară sau mută-te într-un loc cu semnal GPS mai bun.':
    'We could not find your location. Go outside or move to a place with a better GPS signal.',
  'Încearcă să ieși din clădire sau să te îndepărtezi de ziduri groase':
    'Try leaving the building or moving away from thick walls',
  'Încearcă din nou': 'Try again',
  'Nu ești la locul de muncă': 'You are not at your worksite',
  'Ești la {{distance}}m de {{project}}. Apropie-te ca să te pontăm automat.':
    'You are {{distance}}m from {{project}}. Move closer and we check you in automatically.',
  'locul de muncă': 'the worksite',
  'Nu ești în zona de lucru{{project}}. Apropie-te ca să te pontezi.':
    'You are outside the work area{{project}}. Move closer to check in.',
  'Dacă ești sigur că ești la muncă, poți ponta manual.':
    'If you are sure that you are at work, you can check in manually.',
  'Pontează manual': 'Check in manually',
  'Fără conexiune': 'No connection',
  'Nu ai conexiune la internet. Pontajul va fi salvat local și sincronizat când vei avea semnal.':
    'You have no internet connection. Your attendance is saved on your phone and syncs when you have signal.',
  'Poți continua să lucrezi offline': 'You can go on working offline',
  'Continuă offline': 'Continue offline',
  'Nu ne putem conecta acum': 'We cannot connect right now',
  'Încearcă din nou peste câteva momente. Pontajul tău rămâne salvat pe telefon.':
    'Try again in a few moments. Your attendance stays saved on your phone.',
  'Dacă tot nu merge, anunță administratorul.': 'If it still does not work, tell your administrator.',
  'Te-ai delogat': 'You have been signed out',
  'Conectează-te din nou ca să continui. Pontajul tău rămâne salvat.':
    'Sign in again to continue. Your attendance stays saved.',
  'Conectează-te': 'Sign in',
  'Ceva nu a funcționat': 'Something did not work',
  'A apărut o eroare neașteptată. Te rugăm să încerci din nou sau contactează suportul.':
    'An unexpected error occurred. Please try again or contact support.',
  Setări: 'Settings',

  'alte lucrări': 'more tasks',
  'SĂPTĂMÂNA ASTA': 'THIS WEEK',
  'Săptămâna asta:': 'This week:',
  '{{count}} ore': '{{count}} hours',
  'Apasă dublu, apoi confirmă': 'Double-tap, then confirm',
  'Apasă dublu pentru detalii în Ore': 'Double-tap for details in Hours',
  'MÂINE LUCREZI': 'TOMORROW YOU WORK',
  'locul tău de muncă': 'your worksite',
  'de la {{time}}': 'from {{time}}',
  'Mâine lucrezi la {{site}}, de la {{start}} până la {{end}}.':
    'Tomorrow you work at {{site}}, from {{start}} to {{end}}.',
  'Mâine lucrezi la {{site}}, de la {{start}}.': 'Tomorrow you work at {{site}}, from {{start}}.',

  'Acces cameră necesar': 'Camera access needed',
  'Pentru verificarea prezenței avem nevoie de acces la cameră pentru a face o selfie rapidă la check-in.':
    'To confirm that you are there, we need access to the camera for a quick selfie at check-in.',
  'Permite accesul': 'Allow access',
  'Selfie verificare': 'Verification selfie',
  'Poziționează fața în cadru și apasă butonul': 'Position your face in the frame and press the button',
  'Poziționează fața aici': 'Position your face here',
  'Fă fotografia': 'Take the photo',
  'Schimbă camera': 'Switch camera',
  'Sari peste': 'Skip',
  'Verificarea foto este obligatorie': 'The photo check is required',
  'Verificare foto': 'Photo check',
  'Confirmă că fotografia e clară': 'Confirm that the photo is clear',
  REFĂ: 'RETAKE',
  CONFIRMĂ: 'CONFIRM',
  'Eroare la captură': 'Capture error',
  'Nu am putut face fotografia. Încearcă din nou.': 'Could not take the photo. Try again.',

  'La locul de muncă': 'At your worksite',
  'În afara zonei': 'Outside the area',
  'GPS Excelent': 'GPS Excellent',
  'GPS Bun': 'GPS Good',
  'GPS Slab': 'GPS Weak',
} as const;
