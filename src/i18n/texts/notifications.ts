/**
 * Pairs Romanian notification wording with English, from group titles to warnings about storage,
 * sessions, shifts closed elsewhere and stopped background attendance. The Romanian sentence
 * itself is the key, so punctuation and quote marks are part of it, and an edited key no longer
 * equals the old text. Names in double braces must be identical on both sides, because they mark
 * where values go: count 3 with the word from zile reads "within 3 days", count 1 with zi reads
 * "within 1 day". The English text quotes the button “Am terminat” in Romanian, while as const
 * keeps keys and values as readonly literal types.
 */
export const notificationTexts = {
  Generale: 'General',
  Pontaj: 'Attendance',
  Siguranță: 'Safety',
  'Sosire la locul de muncă': 'Workplace arrival',
  'Plecare de la locul de muncă': 'Workplace departure',
  'Schimbarea locului de muncă': 'Workplace change',

  'Atenție: datele nu se mai salvează pe telefon!': 'Warning: data is no longer being saved on this phone!',
  'Repornește aplicația {{app}} cât mai curând. Până atunci, pontajul tău e ținut temporar în memorie — nu închide aplicația.':
    'Restart {{app}} as soon as possible. Until then, attendance is held temporarily in memory. Do not close the app.',
  'Sesiunea expiră curând': 'Your session expires soon',
  'Conectează-te la internet în următoarele {{count}} {{days}} ca să păstrezi accesul în {{app}}.':
    'Connect to the internet within {{count}} {{days}} to keep access to {{app}}.',
  zi: 'day',
  zile: 'days',

  'Pontajul așteaptă verificarea firmei': 'Your company has to check your attendance',
  'Firma are deja o tură a ta fără ora plecării. După ce firma o încheie, se adaugă și acest pontaj. Până atunci, el rămâne salvat pe telefon.':
    'Your company already has a shift of yours that was never ended. Once your company has closed that one, this time entry is added too. Until then it stays saved on your phone.',
  'Tura ta s-a încheiat': 'Your shift has ended',
  'Ai ieșit din pontaj la chioșc sau pe alt telefon. Dacă ești încă la lucru, pontează-te din nou.':
    'You checked out at the kiosk or on another phone. If you are still at work, check in again.',
  'Firma ți-a încheiat tura': 'Your company has ended your shift',
  'Nu ai apăsat „Am terminat”, așa că firma a completat ora plecării. Dacă ești încă la lucru, pontează-te din nou.':
    'You did not press “Am terminat”, so your company entered when you left. If you are still at work, check in again.',
  'Pontajul e salvat pe telefon. Firma îl verifică înainte să intre în pontaj.':
    'Your attendance is saved on your phone. Your company checks it before it counts.',
  'Pontajul e salvat pe telefon și așteaptă verificarea firmei.':
    'Your attendance is saved on your phone and waits for your company to check it.',

  'Orvanta s-a oprit': 'Automatic attendance has stopped',
  'Orvanta are nevoie de tine': 'Automatic attendance needs you',
  'Orvanta nu mai rulează corect. Deschide aplicația ca să-l repornim.':
    'Automatic attendance is no longer running properly. Open the app so that we can restart it.',
  'Ca să te pontăm automat, activează permisiunea de locație „Permite mereu". Așa nu mai trebuie să marchezi manual.':
    'To clock you in automatically, set the location permission to “Allow all the time”. Then you no longer have to do it by hand.',
  'Permisiunile de locație nu mai sunt complete (Mereu + Precisă). Verifică-le în setări ca pontajul să meargă singur.':
    'The location permissions are no longer complete (Always + Precise). Check them in settings so that the time clock runs by itself.',
  'Activează serviciile de locație (GPS) ca să continue Orvanta.':
    'Turn on location services (GPS) so that automatic attendance can go on.',
  'Pontajul în fundal este oprit. Deschide aplicația ca să-l reactivezi.':
    'The time clock has stopped in the background. Open the app to turn it on again.',
  'Serviciul de locație este inactiv. Deschide aplicația și verifică setările de locație.':
    'The location service is not active. Open the app and check the location settings.',
  'Aplicația pare oprită. Redeschide {{app}} ca să reactivezi pontajul.':
    'The app appears to have stopped. Reopen {{app}} to resume attendance.',
  'Telefonul ar putea opri pontajul în fundal. Pune {{app}} pe „Fără restricții" la baterie ca să fii pontat corect.':
    'Your phone may stop background attendance. Set {{app}} to Unrestricted battery use to keep attendance working.',
  'Nu am mai primit semnal de locație recent. Deschide aplicația și verifică serviciile de locație.':
    'We have had no location signal lately. Open the app and check the location services.',
  'Nu ai locații active pentru Orvanta. Anunță administratorul ca să le adauge.':
    'You have no active locations for automatic attendance. Ask your administrator to add them.',
  'Verifică setările de locație ca Orvanta să rămână activ.':
    'Check the location settings so that automatic attendance stays on.',
} as const;
