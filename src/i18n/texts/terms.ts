/**
 * Supplies the English for the terms screen, from the short summary through eight numbered
 * sections to the contact details. Some entries are pieces of one sentence: the text after 'GPS-ul
 * ajută la verificarea prezenței la muncă' begins with a comma and only reads properly behind it.
 * Figures such as the 30-day GPS archive and the 48-hour reply sit inside the key as well as the
 * value, so a new figure means editing both. The revision 2.1 likewise stands in two entries, four
 * places in all, which have to move together. Only the phone number is filled in, through
 * {{phone}}.
 */
export const termsTexts = {
  Termeni: 'Terms',
  'PE SCURT': 'IN BRIEF',
  'Aplicația te ajută să ai orele trecute corect, fără să le ții tu minte.':
    'The app helps you have your hours recorded correctly, without keeping count yourself.',
  'GPS-ul ajută la verificarea prezenței la muncă': 'GPS helps to verify your presence at work',
  ', în programul și după regulile firmei. Mai jos găsești totul, pe înțelesul tău.':
    ', within the schedule and the rules of your company. Everything is explained below in plain words.',
  'Text actualizat · 11 oct 2026 · revizia 2.1': 'Text updated · 11 Oct 2026 · revision 2.1',
  'Pe larg — apasă ce te interesează': 'In detail: tap what interests you',
  'Folosind aplicația': 'By using',
  ', confirmi că ai citit și accepți acești termeni.': ', you confirm that you have read and accept these terms.',
  'Pentru drepturile tale, întreabă responsabilul firmei.': 'Ask your company contact about exercising your rights.',
  'REVIZIA TEXTULUI 2.1': 'TEXT REVISION 2.1',

  '1 · Ce face aplicația': '1 · What the app does',
  'Orvanta este o aplicație de pontaj automat pentru firmele din România. Ea îți oferă:':
    'Orvanta is an automatic attendance application for companies in Romania. It provides:',
  'Înregistrarea automată a orelor de muncă (sosire și plecare)':
    'Automatic recording of working hours (arrival and departure)',
  'Verificarea prezenței la locul de muncă prin GPS': 'Verification of presence at the workplace by GPS',
  'Rapoarte de pontaj pentru angajator': 'Attendance reports for the employer',
  'Ajutor pentru evidența timpului de muncă': 'Support for working-time records',

  '2 · Ce date colectăm': '2 · What data we collect',
  'Pentru pontaj, aplicația poate înregistra:': 'For attendance, the app may record:',
  'Ora sosirii și ora plecării — ca să nu pierzi niciun minut muncit':
    'Arrival and departure times, so that you lose no minute you worked',
  'Punctele GPS din tură — ca să prindem greșelile de pontaj și să-ți fie plătite corect orele':
    'GPS points of the shift, to catch attendance errors and have your hours paid correctly',
  'Activitatea din tură, pașii și distanța — ca să știm că telefonul e la tine, nu uitat undeva':
    'Activity, steps and distance during the shift, to know that the phone is with you and not forgotten somewhere',
  'Timpul total lucrat pe zi — ca să vezi exact orele tale':
    'Total time worked per day, so that you see your exact hours',
  'Pozele, notele vocale și mesajele pe care alegi să le trimiți — dovezi de lucru, probleme, conversația cu biroul':
    'The photos, voice notes and messages you choose to send: proof of work, problems, the conversation with the office',
  'Nu colectăm': 'We do not collect',
  'Istoricul deplasărilor tale personale, în afara programului autorizat':
    'A history of your personal movements outside the authorised working hours',
  'Ce faci în alte aplicații sau pe internet': 'What you do in other apps or on the internet',
  'Celelalte poze, contacte sau mesaje din telefon: aplicația vede doar ce alegi tu să trimiți':
    'Other photos, contacts or messages on the phone: the app sees only what you choose to send',
  'Colectarea GPS e limitată de programul publicat de firmă și de regulile de mai jos.':
    'GPS collection is limited by the schedule your company publishes and by the rules below.',

  '3 · Cum folosim GPS-ul': '3 · How we use GPS',
  'GPS-ul ajută la verificarea prezenței pentru pontaj. Locația singură nu hotărăște orele lucrate.':
    'GPS helps to verify presence for attendance. Location alone does not decide the hours worked.',
  'Punctele GPS servesc la pontaj și ca dovadă a prezenței.':
    'GPS points serve for attendance and as evidence of presence.',
  'Arhiva GPS are o perioadă configurată de 30 de zile. Unele copii din sistem rămân mai mult, fiindcă ștergerea lor automată este încă oprită.':
    'The GPS archive has a configured period of 30 days. Some copies in the system stay longer, because their automatic deletion is still switched off.',
  'Pontajele se păstrează separat de punctele GPS și nu au un termen unic de ștergere automată. Întreabă firma cât păstrează fiecare fel de document.':
    'Attendance records are kept apart from the GPS points and have no single automatic deletion term. Ask your company how long it keeps each kind of document.',
  'În tura activă, în intervalul publicat de firmă, se pot înregistra puncte GPS între sosire și plecare.':
    'During an active shift, within the interval your company publishes, GPS points may be recorded between arrival and departure.',
  'Opțiunea „Continui munca” merge doar într-o prelungire autorizată dinainte de firmă și confirmată de tine.':
    'The option “Continui munca” works only within an extension that your company has authorised in advance and you have confirmed.',
  'La sosire sau când ceri să continui munca, aplicația poate verifica scurt prezența, direct pe telefon. Verificările care nu confirmă prezența nu se păstrează ca traseu.':
    'On arrival, or when you ask to continue working, the app may briefly check your presence on the phone. Checks that do not confirm presence are not kept as a route.',
  'Când apeși „Am terminat”, înregistrarea GPS se oprește. Oprirea GPS-ului la sfârșitul intervalului autorizat nu închide pontajul și nu hotărăște orele lucrate.':
    'When you tap “Am terminat”, GPS recording stops. The GPS stop at the end of the authorised interval neither closes your attendance nor decides the hours worked.',
  'Felurile de pontaj disponibile depind de regulile firmei. Le găsești la Pontaj.':
    'The attendance options available depend on the rules of your company. You find them in Time clock.',

  '4 · Securitatea datelor': '4 · Data security',
  'Datele tale sunt protejate prin:': 'Your data is protected by:',
  'Conexiune criptată între aplicație și server (HTTPS)': 'An encrypted connection between app and server (HTTPS)',
  'Datele de pe telefon stau în spațiul privat al aplicației':
    'The data on the phone stays in the private storage of the app',
  'Acces doar pentru angajatorul tău autorizat': 'Access only for your authorised employer',
  'Fiecare acces e înregistrat: se știe cine vede datele': 'Every access is recorded, so it is known who sees the data',
  'Protecția datelor de pe telefon depinde și de securitatea lui: blocarea ecranului și actualizările de sistem.':
    'The protection of the data on the phone also depends on its own security: screen lock and system updates.',

  '5 · Drepturile tale (GDPR)': '5 · Your rights (GDPR)',
  'Conform Regulamentului General privind Protecția Datelor, ai dreptul la:':
    'Under the General Data Protection Regulation you have the right to:',
  'Acces: să vezi toate datele colectate despre tine': 'Access: see all data collected about you',
  'Rectificare: să ceri corectarea datelor greșite': 'Rectification: have incorrect data corrected',
  'Ștergere: cu excepția datelor pe care legea cere să fie păstrate (pontaj, salarizare), cât timp o cere':
    'Erasure: except for data the law requires to be kept (attendance, payroll), for as long as it requires',
  'Portabilitate: datele într-un format electronic reutilizabil, acolo unde acest drept se aplică':
    'Portability: your data in a reusable electronic format, where this right applies',
  'Opoziție: poți opri oricând urmărirea GPS': 'Objection: you can stop GPS tracking at any time',
  'Exportul complet nu este disponibil în aplicație. Firma îți dă o copie.':
    'A full export is not available in the app. Your company provides a copy.',
  'Pentru acces, corectare sau ștergere, vorbește cu firma. Din acest ecran nu se trimite nicio cerere.':
    'For access, correction or deletion, contact your company. This screen sends no request.',
  'Confidențialitate GPS': 'GPS privacy',

  '6 · Responsabilități': '6 · Responsibilities',
  Angajatorul: 'The employer',
  'Răspunde de respectarea legislației muncii': 'Is responsible for compliance with labour law',
  'Trebuie să informeze angajații despre folosirea aplicației': 'Must inform employees about the use of the app',
  'Nu poate folosi datele pentru discriminare': 'May not use the data for discrimination',
  Angajatul: 'The employee',
  'Trebuie să folosească aplicația conform instrucțiunilor': 'Must use the app according to the instructions',
  'Nu trebuie să falsifice datele de pontaj': 'Must not falsify attendance data',
  'Poate contesta înregistrările pe care le consideră greșite': 'May dispute records they consider wrong',

  '7 · Ștergerea contului': '7 · Account deletion',
  'Poți cere ștergerea contului și a datelor prin firmă, care se ocupă de cerere. Unele date se pot păstra dacă există o obligație legală sau alt temei aplicabil.':
    'You can ask for the deletion of your account and data through your company, which handles the request. Some data may be kept where a legal obligation or another applicable basis exists.',

  '8 · Contact': '8 · Contact',
  'Pentru drepturile asupra datelor tale (acces, corectare, ștergere) vorbește cu firma: ea hotărăște ce se păstrează.':
    'For the rights over your data (access, correction, deletion) contact your company: it decides what is kept.',
  'Pentru întrebări despre aplicație:': 'For questions about the app:',
  'Telefon: {{phone}}': 'Phone: {{phone}}',
  'Răspundem în cel mult 48 de ore lucrătoare.': 'We reply within 48 working hours.',
} as const;
