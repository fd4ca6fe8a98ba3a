/**
 * Translates the texts of a shared phone used for checking in and out: setup, card and PIN entry,
 * opening and closing the kiosk, and the lists of who is present. Some keys differ by a single
 * character and must both stay: the offline notice exists with a hyphen and with a long dash, and
 * the missing worksite message with and without a final full stop. Times come in two forms, one
 * with {{time}} alone and one that adds {{day}}, so 17:05 gives 'You left at 17:05.' and with
 * Monday 'You left on Monday at 17:05.' The Romanian 'proiect' is rendered as 'worksite'
 * throughout, which new entries should follow.
 */
export const kioskTexts = {
  'Modul chioșc se activează de către firmă — nu ai nimic de setat aici.':
    'Kiosk mode is switched on by the company. There is nothing for you to set up here.',
  'Se inițializează kiosk-ul...': 'Initializing kiosk...',
  'Datele chioșcului nu au putut fi citite.': 'The kiosk’s data could not be read.',

  'Configurare Kiosk': 'Kiosk setup',
  'Se încarcă proiectele disponibile...': 'Loading available worksites...',
  'Proiectele nu pot fi citite acum.': 'The worksites cannot be read right now.',
  'Selectați un proiect pentru acest kiosk:': 'Select a worksite for this kiosk:',
  'Kiosk-ul nu are un proiect configurat.': 'No worksite is set up for this kiosk.',
  'Contactați administratorul pentru configurare.': 'Contact your administrator to set it up.',
  'Proiectul nu a putut fi salvat. Încearcă din nou.': 'The worksite could not be saved. Try again.',

  'Mod offline - acțiunile vor fi sincronizate când reveniți online':
    'Offline mode - actions will sync when you reconnect',
  'Mod offline — acțiunile vor fi sincronizate când reveniți online':
    'Offline mode — actions will sync when you reconnect',
  'În așteptare {{pending}} · Eșuate {{failed}} · Critice {{critical}}':
    'Pending {{pending}} · Failed {{failed}} · Critical {{critical}}',
  Verifică: 'Review',

  'Card NFC': 'NFC card',
  'Cod PIN': 'PIN code',
  'Apasă și apropie cardul NFC': 'Tap, then hold your NFC card close',
  'Apropie cardul de dispozitiv...': 'Hold the card near the device...',
  'Selectați numele dvs.:': 'Select your name:',
  'Încă niciun nume. Apar cei cu PIN, când telefonul are internet.':
    'No names yet. Those who have a PIN appear once the phone is online.',
  Prezent: 'Present',
  '← Înapoi la lista de muncitori': '← Back to the worker list',
  'PIN pentru: {{name}}': 'PIN for: {{name}}',
  '← Înapoi la chioșc': '← Back to the kiosk',
  'Tastează PIN-ul ca să închizi chioșcul.': 'Enter your PIN to close the kiosk.',
  'Deschizi chioșcul?': 'Open the kiosk?',
  'Telefonul rămâne la poartă și oricine se poate ponta pe el. Până închizi chioșcul, contul tău nu poate fi folosit pe acest telefon.':
    'The phone stays at the gate, and anybody can check in on it. Until you close the kiosk, your account cannot be used on this phone.',
  'Telefonul nu te mai pontează singur: la venire și la plecare te pontezi și tu la chioșc.':
    'The phone no longer checks you in or out by itself: do it at the kiosk, too, when you come and when you leave.',
  'Ca să ieși, apasă Înapoi și introdu PIN-ul tău de pontaj sau codul de deblocare al telefonului.':
    'To leave, press Back and enter your attendance PIN or the code that unlocks the phone.',
  'Deschide chioșcul': 'Open the kiosk',
  'Chioșcul nu se poate deschide: memoria telefonului e plină. Șterge ceva și încearcă din nou.':
    'The kiosk cannot open: the phone is full. Delete something and try again.',
  'Responsabilul trebuie să intre din nou în cont. Pontajele de aici rămân pe telefon până atunci.':
    'The manager has to sign in again. What is recorded here stays on the phone until then.',
  'Închizi chioșcul?': 'Close the kiosk?',
  'Cât timp chioșcul e închis, nimeni nu se poate ponta aici la plecare.':
    'While the kiosk is closed nobody can check out here.',
  'Rămâne deschis': 'Keep it open',
  'Închide chioșcul': 'Close the kiosk',
  'Deschizi linkul?': 'Open the link?',
  'Cineva l-a deschis cât timp telefonul era folosit la chioșc: {{link}}':
    'Somebody opened it while the phone was a kiosk: {{link}}',
  'Deschizi notificarea?': 'Open the notification?',
  'Cineva a atins-o cât timp telefonul era folosit la chioșc: {{title}}':
    'Somebody tapped it while the phone was a kiosk: {{title}}',
  'Nu deschide': 'Do not open',
  Deschide: 'Open',
  'Doar pentru responsabil: contul lui nu are PIN la acest chioșc.':
    'For the manager only: his account has no PIN at this kiosk.',
  'Doar pentru responsabil: chioșcul nu poate verifica acum niciun PIN.':
    'For the manager only: the kiosk cannot check any PIN now.',
  'Dacă ieși din cont, intri din nou în el cu linkul lui. Până atunci nimeni nu se poate ponta aici.':
    'If you sign out, you have to sign in again with the account’s link. Until then nobody can check in here.',

  'Check-out reușit!': 'Check-out successful!',
  'La chioșc: {{time}}': 'At the kiosk: {{time}}',
  'Pleci deja?': 'Leaving already?',
  'Vii sau pleci?': 'Arriving or leaving?',
  'La ultima plecare nu te-ai pontat la acest chioșc. Ora plecării o știe telefonul tău sau o completează firma.':
    'You did not check out at this kiosk when you last left. Your phone knows the time, or your company will enter it.',
  'Te-ai pontat la {{time}}.': 'You checked in at {{time}}.',
  'Te-ai pontat pe {{day}}, la {{time}}.': 'You checked in on {{day}} at {{time}}.',
  'Plec acum': 'I am leaving now',
  'Rămân la lucru': 'I am staying at work',
  'Te-ai întors la lucru?': 'Back at work?',
  'Dacă da, orele de data trecută le știe telefonul tău sau le completează firma.':
    'If so, the hours of your last shift are on your phone, or your company will enter them.',
  'Ai plecat la {{time}}.': 'You left at {{time}}.',
  'Ai plecat pe {{day}}, la {{time}}.': 'You left on {{day}} at {{time}}.',
  'Nu, am plecat': 'No, I have left',
  'Nu, plec acum': 'No, I am leaving now',
  'Da, lucrez din nou': 'Yes, I am working again',
  'Pontajul nu a putut fi confirmat. Încearcă din nou.': 'Attendance could not be confirmed. Try again.',
  'Prea multe încercări. Reîncercați în {{seconds}} secunde.': 'Too many attempts. Try again in {{seconds}} seconds.',
  'Muncitorul nu are PIN configurat': 'This worker has no PIN',
  'PIN invalid': 'Invalid PIN',
  'PIN-ul trebuie să aibă 4-6 cifre': 'PIN must contain 4–6 digits',
  'Procesare în curs pentru acest muncitor. Vă rugăm așteptați.': "This worker's request is processing. Please wait.",
  'Eroare la salvarea pontajului. Reîncercați.': 'Attendance could not be saved. Try again.',
  'Eroare la salvarea sesiunii. Reîncercați.': 'The session could not be saved. Try again.',
  'Kiosk-ul nu are un proiect configurat': 'No worksite is set up for this kiosk',
  'Memoria telefonului e plină. Șterge ceva și încearcă din nou.': 'The phone is full. Delete something and try again.',
  'Eroare la citirea cardului': 'The card could not be read',
  'Eroare la autentificare': 'Sign-in error',

  'NFC nu este disponibil pe acest dispozitiv': 'NFC is not available on this device',
  'NFC este dezactivat. Activează-l din setări.': 'NFC is off. Turn it on in the settings.',
  'Citirea NFC este deja în curs': 'An NFC read is already running',
  'Card neînregistrat. Contactează administratorul.': 'This card is not registered. Contact your administrator.',
  'Eroare la înregistrarea cardului': 'The card could not be registered',

  'Prezenți la acest chioșc': 'Present at this kiosk',
  'Nimeni nu este pontat la acest chioșc': 'Nobody is checked in at this kiosk',
  'din {{day}}, ora {{time}}': 'since {{day}}, {{time}}',
  'Pe șantier pot fi și oameni pontați cu telefonul lor.':
    'There may also be people on site who checked in with their own phone.',
  'Activitate recentă': 'Recent activity',
  'Nicio activitate': 'No activity',
  'Check-in': 'Check-in',
  'Check-out': 'Check-out',
  'Autentificare eșuată': 'Authentication failed',
} as const;
