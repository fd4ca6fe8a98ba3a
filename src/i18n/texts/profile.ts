/** The profile and the privacy screen. */
export const profileTexts = {
  // What a trade calls its people.
  Muncitor: 'Worker',
  muncitor: 'worker',
  Angajat: 'Employee',
  Personal: 'Staff',
  Agent: 'Agent',

  NIVEL: 'LEVEL',
  'Nivel indisponibil': 'Level unavailable',
  'Ore înregistrate luna aceasta': 'Hours recorded this month',
  'Zile lucrate luna aceasta': 'Days worked this month',
  'Aici vezi orele înregistrate pe server. În Orele mele vezi și orele de pe telefon și ce este aprobat pentru plată.':
    'These are the hours recorded on the server. My hours also shows the hours on your phone and what is approved for pay.',
  'Datele lunii sunt incomplete': "This month's data is incomplete",
  'Sesiunea nu mai permite citirea totalului de pe server. Reconectează-te pentru actualizare.':
    "Your session no longer allows reading the server's total. Sign in again to update it.",
  'Fără internet. Acesta este ultimul total primit de la server; se actualizează la reconectare.':
    'Offline. This is the last total received from the server; it updates when you reconnect.',
  'Fără internet. Totalul de pe server nu este disponibil; orele de pe telefon sunt în Orele mele.':
    "Offline. The server's total is unavailable; the hours on your phone are in My hours.",
  'Se actualizează totalul de pe server…': "Updating the server's total…",
  'Se citește totalul de pe server…': "Reading the server's total…",
  'Totalul de pe server nu este disponibil acum. Orele de pe telefon sunt în Orele mele.':
    "The server's total is unavailable right now. The hours on your phone are in My hours.",

  'MUNCA MEA': 'MY WORK',
  'Orele mele': 'My hours',
  'Munca mea pe șantier': 'My work on site',
  'Contestațiile mele': 'My disputes',
  'Concediile mele': 'My leave',
  'Materialele mele': 'My materials',
  'Siguranță · SSM și EIP': 'Safety training and equipment',
  'Documente de confirmat': 'Documents to confirm',

  SETĂRI: 'SETTINGS',
  'Limba aplicației': 'App language',
  'Schimbarea limbii nu a fost salvată. Încearcă din nou.': 'The change of language was not saved. Try again.',
  'Sunete de confirmare': 'Confirmation sounds',
  'Un sunet discret la reușită': 'A quiet sound on success',
  'Setări notificări telefon': 'Phone notification settings',
  'Hărți offline': 'Offline maps',
  zonă: 'area',
  zone: 'areas',
  'Le pregătesc în fundal — revino în câteva secunde.': 'Preparing them in the background. Come back in a few seconds.',
  'Le descarc doar pe WiFi, ca să nu-ți consum datele mobile.': 'They download on WiFi only, to save your mobile data.',
  'Aștept să fie bateria peste 30% sau telefonul la încărcat.':
    'Waiting for more than 30% battery or for the phone to be charging.',
  'Nu ești conectat la internet acum.': 'You are not connected to the internet right now.',
  'Le descarc data viitoare când ești pe WiFi.': 'They download the next time you are on WiFi.',
  'Am descărcat harta pentru zonele tale — merge și fără internet.':
    'The map for your areas is downloaded. It also works offline.',
  'Hărțile pentru zonele tale sunt la zi.': 'The maps for your areas are up to date.',
  Permisiuni: 'Permissions',

  AJUTOR: 'HELP',
  Suport: 'Support',
  'Politica de confidențialitate': 'Privacy policy',
  'Termeni și Condiții': 'Terms and Conditions',
  'Nu se poate deschide acest link': 'This link cannot be opened',
  'Ai o problemă sau o întrebare? Tavrel îți răspunde direct — fără roboți, fără cozi de așteptare.':
    'Have a problem or a question? Contact Tavrel directly.',
  Sună: 'Call',
  'Scrie email': 'Send email',
  'Ies din cont': 'Sign out',
  'Ieși din cont?': 'Sign out?',
  'Ești încă pontat la {{site}}, din {{time}}. „Am terminat” încheie tura, o trimite la firmă și te scoate din cont. Altfel tura merge mai departe.':
    'You are still checked in at {{site}}, since {{time}}. “I have finished” ends the shift, sends it to your company and signs you out. Otherwise the shift goes on.',
  'Plecarea e salvată pe telefon, dar firma nu a primit-o încă. Dacă nu te mai întorci la firmă, așteaptă să ai internet și să se trimită.':
    'Your departure is saved on this phone, but your company does not have it yet. If you are leaving the company, wait until you are online and it is sent.',
  'Pontajele nesincronizate rămân salvate pe telefon și se trimit la următoarea conectare.':
    'Unsynced attendance stays saved on your phone and is sent the next time you sign in.',

  Confidențialitate: 'Privacy',
  'Datele tale, pe scurt': 'Your data, in brief',
  'Salvat pe telefon nu înseamnă primit sau aprobat de firmă.':
    'Saved on your phone does not mean received or approved by the company.',
  'Pontaje salvate și operațiuni care așteaptă trimiterea.': 'Saved attendance and operations waiting to be sent.',
  'La firmă': 'At the company',
  'Pontaje primite și dovezi de locație din tură, conform setărilor firmei. Accesul este limitat la persoanele autorizate.':
    "Received attendance and location evidence from your shift, under the company's settings. Only authorised people have access.",
  'Vezi starea pontajului': 'View attendance status',
  'Acordul pentru locație': 'Location consent',
  Acordat: 'Granted',
  Neacordat: 'Not granted',
  'Starea acordului nu este încă disponibilă': 'The consent status is not available yet',
  'Acordul nu confirmă că GPS-ul funcționează. Verifică permisiunile și starea locației în Pontaj.':
    'Consent does not confirm that GPS works. Check permissions and location status in Time clock.',
  'Retrage consimțământul': 'Withdraw consent',
  'Acordul a fost retras pe acest telefon. Pontajele existente se păstrează. Verifică starea locației în Pontaj.':
    'Consent was withdrawn on this phone. Existing attendance is kept. Check location status in Time clock.',
  'Ceri oprirea urmăririi locației pe acest telefon. O tură deschisă nu se închide automat, iar pontajele existente se păstrează.':
    'You are asking to stop location tracking on this phone. An open shift does not close automatically, and existing attendance is kept.',
  'Opțiunile de pontaj disponibile depind de regulile firmei. Le găsești în Pontaj.':
    "The attendance options available depend on the company's rules. You find them in Time clock.",
  'Acordul nu a putut fi retras. Încearcă din nou.': 'Consent could not be withdrawn. Try again.',
  'Se retrage…': 'Withdrawing…',
  'Retrage acordul': 'Confirm withdrawal',
  'Informarea despre pontaj de la firmă, confirmată de tine. O poți citi, trimite ori păstra.':
    "The company's attendance notice, confirmed by you. You can read, send or keep it.",
  'Firma a publicat informarea despre pontaj. Citește-o și confirm-o.':
    'The company has published the attendance notice. Read and confirm it.',
  'Firma nu a publicat încă informarea despre pontaj.': 'The company has not published the attendance notice yet.',
  'Deschide informarea': 'Open the notice',
  'Citește informarea': 'Read the notice',
  'Drepturile tale': 'Your rights',
  'Export complet indisponibil': 'Full export unavailable',
  'Exportul complet nu este disponibil în aplicație. Contactează firma pentru o copie a datelor tale.':
    'A full export is not available in the app. Contact the company for a copy of your data.',
  'Cereri noi indisponibile': 'New requests unavailable',
  'Pentru acces, corectare sau ștergere, contactează firma. Acest ecran nu trimite o cerere.':
    'For access, correction or deletion, contact the company. This screen does not send a request.',
} as const;
