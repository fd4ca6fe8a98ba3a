/**
 * Holds the English for what appears around the app's pages: opening, unknown links, required
 * updates, an expired session and the restart after a download. Punctuation is part of the key:
 * 'Se pregătește actualizarea...' is keyed with three dots although its English ends in a single
 * '…' character, so tidying the key would make it another text. The old-version message takes two
 * values that must not be swapped: with {{current}} 1.4 and {{minimum}} 2.0 it reads "You are
 * using an old version (1.4). To go on, install at least version 2.0." The expired-session text
 * says that data kept on the phone is still unconfirmed by the server, so both languages must keep
 * that reservation.
 */
export const shellTexts = {
  'Se deschide aplicația…': 'Opening the app…',
  'Încearcă din nou': 'Try again',

  'Ecran intern': 'Internal screen',
  'Acesta e o unealtă pentru echipa tehnică — nu ai nimic de făcut aici.':
    'This is a tool for the technical team. There is nothing for you to do here.',

  'Pagina nu există': 'This page does not exist',
  'Linkul nu duce la nicio pagină din aplicație. Verifică-l sau cere altul.':
    'The link leads to no page of the app. Check it, or ask for another one.',
  'Mergi la început': 'Go to the start',

  'Versiune APK incompatibilă': 'Incompatible app version',
  'Această aplicație necesită modulul nativ Attendance Core. Te rog să descarci și să instalezi cea mai recentă versiune APK din pagina /download.':
    'This app requires the native Attendance Core module. Download and install the latest APK from the /download page.',

  'Actualizare obligatorie': 'Update required',
  'Această versiune APK este veche. Instalează ultima versiune pentru a continua pontajul.':
    'This APK version is old. Install the latest version to go on with attendance.',
  'Folosești o versiune veche ({{current}}). Pentru a continua, instalează cel puțin versiunea {{minimum}}.':
    'You are using an old version ({{current}}). To go on, install at least version {{minimum}}.',
  'Instalează actualizarea': 'Install the update',
  'Se pregătește actualizarea...': 'Preparing the update…',
  'Se descarcă actualizarea...': 'Downloading the update…',
  'Actualizare disponibilă - Apasă pentru a descărca': 'Update available - Tap to download',

  Acasă: 'Home',
  Profil: 'Profile',
  'Actualizare necesară': 'Update needed',

  'Sesiune expirată': 'Session expired',
  'Sesiunea ta a expirat. Autentifică-te din nou pentru a trimite datele păstrate pe telefon. Ele nu sunt încă confirmate de server.':
    'Your session has expired. Sign in again to send the data kept on this phone. The server has not confirmed it yet.',
  'Mai târziu': 'Later',
  Autentificare: 'Sign in',

  'Eroare necunoscută': 'Unknown error',
  '✅ Actualizare Descărcată': '✅ Update Downloaded',
  'Aplicația va fi repornită pentru a aplica actualizarea.': 'The app will restart to apply the update.',
  'Repornește Acum': 'Restart Now',
  'Nu s-a putut descărca actualizarea. Încearcă din nou.': 'The update could not be downloaded. Try again.',
} as const;
