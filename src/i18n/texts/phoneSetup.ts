/** What the phone must allow, and the guide that follows. */
export const phoneSetupTexts = {
  'Configurarea telefonului': 'Phone setup',
  'Pregătim pontajul': 'Let us prepare attendance',
  'Câteva permisiuni ajută Orvanta să funcționeze și cu ecranul stins.':
    'A few permissions let automatic attendance work with the screen off, too.',
  'Pontajul tău nefinalizat rămâne disponibil pentru ieșire sau verificare. Activează permisiunile pentru Orvanta.':
    'Your unfinished attendance stays available for checkout or review. Enable the permissions for automatic attendance.',
  'Există un pontaj nefinalizat pentru alt cont. Intră cu contul corect sau anunță responsabilul firmei.':
    'There is unfinished attendance for another account. Sign in with the right account or tell your company contact.',
  'Ce pregătim': 'What we prepare',
  'Verificăm…': 'Checking…',
  'Verificare indisponibilă': 'Check unavailable',
  '{{done}} din {{total}} gata': '{{done}} of {{total}} ready',
  'Mai lipsește pentru Orvanta: {{permissions}}. Fără ele nu te pontăm singur. Apasă „Activează tot” sau pornește-le din Setări.':
    'Automatic attendance still needs: {{permissions}}. Tap Enable all or enable them in Settings.',
  'Pentru auto-pontaj sunt necesare: locație, locație în fundal și locație precisă.':
    'Automatic attendance needs location, background location and precise location.',
  'Nu am putut reverifica permisiunile. Starea anterioară nu este confirmată. Apasă „Verifică din nou” sau revino în aplicație.':
    'We could not check the permissions again. The earlier state is not confirmed. Tap “Check again” or return to the app.',
  'Verifică din nou': 'Check again',
  'Cum sunt folosite datele tale': 'How your data is used',
  'Activează tot': 'Enable all',
  'Activează tot — îți cerem permisiunile una câte una': 'Enable all: we ask for the permissions one by one',
  'Îți cerem permisiunile…': 'Asking for permissions…',
  'Telefonul te întreabă pe rând. Tu alegi ce permiți.': 'Your phone asks one by one. You choose what to allow.',
  'Deschide setările telefonului': 'Open phone settings',

  Locație: 'Location',
  'Pentru recunoașterea sosirii și plecării de la locul de muncă.':
    'To recognise when you arrive at and leave your workplace.',
  'Funcționare în fundal': 'Background operation',
  'Permite aplicației să înregistreze pontajul când ecranul este stins.':
    'Lets the app record attendance while the screen is off.',
  'Notificări și opțiuni': 'Notifications and options',
  'Alerte despre ore și mesaje, și recunoașterea activității.':
    'Alerts about hours and messages, and activity recognition.',
  'Locație mereu': 'Location all the time',
  'Locație precisă': 'Precise location',
  'Locația pornită': 'Location turned on',
  'Alarme exacte': 'Exact alarms',
  'Baterie fără restricții': 'Unrestricted battery',
  'Fără suspendare automată': 'No automatic pause',

  Gata: 'Ready',
  'Mai are nevoie de atenție': 'Still needs attention',
  'Necesar pentru Orvanta': 'Needed for automatic attendance',
  Opțional: 'Optional',
  Reîncearcă: 'Try again',
  Activează: 'Enable',
  'Pe pagina de locație a telefonului, alege „Permite întotdeauna”, ca pontajul să meargă și cu ecranul stins.':
    'On the location page of your phone, choose “Allow all the time”, so that attendance works with the screen off.',
  'În setările aplicației, oprește „Întrerupe activitatea în aplicațiile nefolosite”. Pe unele telefoane se numește altfel.':
    'In the settings of the app, turn off “Pause app activity if unused”. Some phones use another name.',
  'Încă neverificat. Revenim la verificare când te întorci din Setări.':
    'Not checked yet. We check again when you return from Settings.',
  'Nu este activată încă. Încearcă din nou sau deschide setările telefonului.':
    'Not enabled yet. Try again or open phone settings.',

  'Pontajul merge singur': 'Attendance works by itself',
  'Ajungi la muncă — telefonul te pontează. Pleci — tura se închide. Tu doar muncești.':
    'When you arrive at work, your phone checks you in. When you leave, your shift ends. You just work.',
  'Ajungi la muncă — apasă butonul din Pontaj. Pleci — ține apăsat pentru stop.':
    'When you arrive at work, tap the button in Time clock. When you leave, press and hold to stop.',
  'Vezi orele tale': 'See your hours',
  'În Ore vezi fiecare zi lucrată și aprobările. Totul rămâne salvat, chiar și fără internet.':
    'Hours shows every day you worked and its approval. Everything stays saved, even offline.',
  'Ceva nu e corect? Contestă': 'Something is not right? Dispute it',
  'Apasă pe ziua cu probleme și alege „Contestă această zi”. Răspunsul vine direct în aplicație.':
    'Tap the day in question and choose “Dispute this day”. The reply appears in the app.',
  'Ai o întrebare? Întreabă responsabilul firmei.': 'Any questions? Ask your company contact.',
  'Am înțeles, începe': 'Got it, get started',

  'Ca să-ți confirmăm prezența și să prindem greșeli de pontaj — să-ți plătim corect orele':
    'To confirm that you were there and catch attendance mistakes, so that your hours are paid correctly',
  'Locație în fundal': 'Background location',
  'Te pontăm singuri când ajungi și când pleci — ca să nu uiți și să nu pierzi ore':
    'We check you in when you arrive and out when you leave, so that you never forget and lose no hours',
  'Ca să recunoaștem corect locul tău de muncă și să nu te pontăm greșit la locația vecină':
    'To recognise your workplace correctly and not check you in at the one next to it',
  'Pornește serviciile de localizare pentru verificarea locului de muncă în aplicație.':
    'Turn on location services so that the app can check your workplace.',
  'Recunoaștere activitate': 'Activity recognition',
  'Ca să recunoaștem dacă telefonul e la tine sau uitat undeva — așa pontajul tău rămâne corect, iar dacă l-ai uitat, închidem tura cum trebuie':
    'To recognise whether your phone is with you or forgotten somewhere. This keeps your attendance correct, and a forgotten shift is closed properly',
  'Avem nevoie de senzori ca să știm că telefonul e la tine, nu uitat — pentru un pontaj corect.':
    'We need the sensors to know that your phone is with you and not forgotten, for correct attendance.',
  'Ca tura să ți se închidă la fix ora corectă, chiar dacă telefonul doarme în buzunar — să nu pierzi minute muncite':
    'To close your shift at exactly the right time, even if the phone sleeps in your pocket, so that you lose no minutes worked',
  'Funcționare fără restricții de baterie': 'No battery restrictions',
  'Ca telefonul să nu adoarmă pontajul cât e în buzunar — consumul rămâne mic, pontajul rămâne corect':
    'So that the phone does not put attendance to sleep in your pocket. It uses little battery and stays correct',
  'Păstrează permisiunile și după o perioadă lungă în care nu deschizi aplicația.':
    'Keeps the permissions even after a long time without opening the app.',
  Cameră: 'Camera',
  'Ca să poți atașa poze ca dovadă de la locul de muncă, dacă vrei (opțional)':
    'To attach photos from work as proof, if you want to (optional)',
  'Ca să nu uiți să închizi tura și să primești la timp mesaje despre pontaj':
    'So that you do not forget to close your shift, and get messages about attendance in time',
  'Permisiune necesară': 'Permission needed',
  'Deschide Setări': 'Open Settings',
  'Nu acum': 'Not now',
  Permite: 'Allow',
} as const;
