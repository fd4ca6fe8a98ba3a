/**
 * Maps the Romanian texts of the daily log, used as keys, to English, from the list and its day
 * labels to the draft, the form and its messages. Some entries are fragments to be joined with
 * others: '. Problemă notată.' starts with a full stop, and 'înregistrări' and 'de înregistrări'
 * both become “entries”, since only Romanian adds “de” after larger numbers. The limits -80 and 80
 * are plain text in key and value, so another range means editing both. 'Loc de muncă' is also a
 * key in `conversationTexts` with the same English; keep the two equal. `as const` makes the
 * entries read-only and keeps their exact wording as types.
 */
export const dailyLogTexts = {
  Jurnal: 'Daily log',
  'Înregistrare nouă': 'New entry',
  'JURNAL ·': 'LOG ·',
  'Ultima notiță:': 'Latest note:',
  înregistrare: 'entry',
  înregistrări: 'entries',
  'de înregistrări': 'entries',
  azi: 'today',
  'săptămâna asta': 'this week',
  'cu probleme': 'with problems',

  'Nu am putut actualiza toate notele. Încearcă din nou.': 'Some notes could not be updated. Try again.',
  'Notează ziua de azi': "Write today's note",
  'Ce ai lucrat, vremea, probleme — pe scurt': 'Your work, the weather and problems, in short',
  'Conectează-te pentru a verifica locațiile atribuite. Notele salvate rămân pe telefon.':
    'Connect to check your assigned locations. Saved notes stay on your phone.',
  'Îți căutăm jurnalul…': 'Looking for your log…',
  'Eroare la încărcare': 'Loading failed',
  'Nicio înregistrare încă': 'No entries yet',
  'Notează ce ai lucrat azi — rămâne salvat, chiar și fără internet.':
    'Write down what you did today. It stays saved, even without internet.',
  'Note mai vechi': 'Older notes',

  AZI: 'TODAY',
  IERI: 'YESTERDAY',
  'Loc de muncă': 'Workplace',
  'Fără descriere': 'No description',
  '. Problemă notată.': '. Issue recorded.',
  'Problemă notată': 'Issue recorded',
  poză: 'photo',
  poze: 'photos',
  'Primit de server': 'Received by the server',
  'Necesită verificare': 'Needs review',
  'Trimiterea necesită atenție': 'Sending needs attention',
  'Salvat pe telefon': 'Saved on phone',

  'Ciorna nu poate fi citită. Nu o înlocuim automat.': 'The draft cannot be read. We do not replace it automatically.',
  'Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.':
    'The draft is not saved yet. The text stays in the editor; try again.',
  'Se recuperează ciorna…': 'Recovering the draft…',
  'Se salvează ciorna…': 'Saving the draft…',
  'Înregistrarea pregătită se reîncearcă folosind aceleași date.': 'The prepared record is retried with the same data.',
  'Ciornă salvată pe telefon · netrimisă': 'Draft saved on the phone · not sent',
  'Textul netrimis se păstrează pe acest telefon.': 'Unsent text is kept on this phone.',
  'Reîncearcă salvarea ciornei': 'Retry saving the draft',
  'Șterge ciorna': 'Delete draft',

  'Ciornă pentru {{day}}': 'Draft for {{day}}',
  'Locul de muncă': 'Workplace',
  'La reîncercare păstrăm locația cererii inițiale, chiar dacă lista s-a schimbat.':
    'When it is retried, the location of the first request stays, even if the list has changed.',
  'Locația aleasă rămâne în ciornă până se actualizează lista. Salvarea pe telefon nu confirmă acceptarea de către firmă.':
    'The chosen location stays in the draft until the list is updated. Saving on the phone does not mean that your company has accepted it.',
  'Locația din ciornă nu mai apare în repartizările tale. Cere responsabilului o locație pentru raport; textul rămâne.':
    'The location of the draft is no longer among yours. Ask your supervisor for a location for the report; the text stays.',
  'Locația din ciornă nu mai apare în repartizările tale. Alege o locație din listă; textul rămâne.':
    'The location of the draft is no longer among yours. Choose one from the list; the text stays.',

  Vremea: 'Weather',
  Însorit: 'Sunny',
  Parțial: 'Partly cloudy',
  Înnorat: 'Cloudy',
  Ploios: 'Rainy',
  Temperatura: 'Temperature',
  'ex: 22': 'e.g. 22',
  'Ce ai lucrat': 'What you did',
  'Scrie pe scurt ce ai făcut azi…': 'Write briefly what you did today…',
  'Scrie pe scurt ce ai făcut…': 'Write briefly what you did…',
  Probleme: 'Problems',
  '(dacă au fost)': '(if any)',
  'Ceva nu a mers? Notează aici.': 'Did something go wrong? Write it here.',
  'Fără net? Se salvează pe telefon și se trimite singur': 'No internet? It is saved on your phone and sent by itself',
  'Salvează în jurnal': 'Save to the log',

  'Alege o locație': 'Choose a location',
  'Adaugă o descriere a lucrărilor': 'Describe what you did',
  'Introdu o temperatură între -80 și 80 °C.': 'Enter a temperature between -80 and 80 °C.',
  'Salvat local': 'Saved on your phone',
  'Înregistrarea a fost salvată local și va fi sincronizată când revii online.':
    'The entry is saved on this phone and will sync when you are back online.',
  'Înregistrarea este salvată pe telefon. Ciorna nu a putut fi închisă; reîncearcă folosind aceleași date.':
    'The entry is saved on your phone. The draft could not be closed; try again with the same details.',
  'Nu am putut confirma salvarea. Datele rămân în formular; reîncearcă.':
    'We could not confirm that it was saved. Your details stay in the form; try again.',

  'Închizi fără să salvezi?': 'Close without saving?',
  'Se șterge doar formularul de pe acest telefon. Înregistrările deja salvate în jurnal rămân păstrate.':
    'Only the form on this phone is deleted. Entries already saved in the log are kept.',
  'Continuă editarea': 'Keep editing',
} as const;
