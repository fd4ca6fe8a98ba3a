/** The worker's choice on location, by the plain form and by the firm's own notice. */
export const trackingConsentTexts = {
  'Informarea despre pontaj': 'Time-recording notice',
  'Intră în cont pentru a verifica alegerea privind localizarea.': 'Sign in to check your location choice.',

  'Orele tale,': 'Your hours,',
  'pontate corect': 'recorded correctly',
  '· Orele de lucru, într-un singur loc.': '· Your working hours in one place.',
  'Locația, doar pentru pontaj': 'Location, only for attendance',
  VEDE: 'VISIBLE',
  'Locul și ora — doar cât ești în tură': 'Place and time, only during your shift',
  'NU VEDE': 'PRIVATE',
  'Nimic în afara programului tău': 'Everything outside your working hours',
  'Nu uiți să te pontezi': 'You never forget to check in',
  'Vezi exact orele': 'You see your exact hours',
  'Dovadă clară': 'Clear evidence',
  'Cum funcționează & drepturile tale': 'How it works and your rights',
  'Cum funcționează și drepturile tale': 'How it works and your rights',
  'GDPR · ștergere · pontaj manual · termeni': 'GDPR · deletion · manual attendance · terms',
  'Ce vede firma': 'What your company sees',
  'Orele de lucru · intrările și ieșirile din zona de lucru · locul unde ești pontat.':
    'Working hours · arrivals at and departures from the work area · where you are checked in.',
  'Ce rămâne privat': 'What stays private',
  'Locația în afara turei · traseul tău · pauzele · adresa ta personală.':
    'Location outside your shift · your route · breaks · your home address.',
  'Cum funcționează': 'How it works',
  'GPS-ul pornește doar în tură, la locul de muncă, ca dovadă a orelor. În afara programului e oprit.':
    'GPS runs only during your shift, at your workplace, as evidence of your hours. Outside your working hours it is off.',
  'Drepturile tale (GDPR)': 'Your rights (GDPR)',
  'Poți cere datele, retrage consimțământul (pontaj manual) sau șterge tot — din Confidențialitate GPS, în profil.':
    'You can request your data, withdraw consent (manual attendance) or delete everything in GPS privacy, in your profile.',
  'Citește termenii compleți': 'Read the full terms',
  'Am citit și am înțeles': 'I have read and understood',
  'Pornește Orvanta': 'Enable automatic attendance',
  'Prefer pontaj manual': 'Use manual attendance',
  'Schimbi oricând din profil · întrebări? responsabilul firmei':
    'Change it any time in your profile · questions? ask your company contact',
  'Citește termenii': 'Read the terms',
  'Te rugăm să bifezi că ai înțeles înainte de a continua.':
    'Please tick that you have understood before you continue.',
  'Permisiuni necesare': 'Permissions needed',
  'Pentru Orvanta, avem nevoie de acces la locație. Poți activa din Setări.':
    'Automatic attendance needs access to your location. You can enable it in Settings.',
  Eroare: 'Error',
  'A apărut o eroare. Te rugăm să încerci din nou.': 'Something went wrong. Please try again.',
  'Ai nevoie de internet ca să pornești Orvanta. Încearcă din nou când ai semnal.':
    'You need internet to enable automatic attendance. Try again when you have signal.',
  'Nu s-a putut porni Orvanta. Încearcă din nou peste câteva minute.':
    'Automatic attendance could not be enabled. Try again in a few minutes.',
  'Sesiunea a expirat. Deschide din nou linkul primit prin SMS.':
    'Your session has expired. Open the link you received by SMS again.',
  'Sesiunea s-a schimbat. Redeschide documentul sau autentifică-te din nou.':
    'Your session has changed. Open the document again or sign in again.',

  'INFORMAREA DESPRE PONTAJ': 'TIME-RECORDING NOTICE',
  'Citește-o până la capăt. Durează câteva minute. Apoi alegi cum folosești aplicația.':
    'Read to the end. It takes a few minutes. Then choose how you use the app.',
  'Orvanta pornește pe {{day}}. Până atunci poți trimite observații.':
    'Automatic attendance starts on {{day}}. Until then you can send comments.',
  'Alegerea ta': 'Your choice',
  'Folosesc aplicația pe telefonul meu personal': 'I use the app on my own phone',
  'Folosesc aplicația pe un telefon de serviciu': 'I use the app on a work phone',
  'Nu folosesc aplicația; șeful de echipă mă trece în pontaj': 'I do not use the app; my team lead records my hours',
  'Sunt de acord ca aplicația să folosească locul telefonului, numai în programul de lucru. Îmi pot retrage acordul oricând, la Confidențialitate.':
    'I agree that the app uses the location of the phone, only during working hours. I can withdraw my consent at any time in Privacy.',
  'Observații (dacă ai)': 'Comments (if you have any)',
  'Scrie aici ce vrei să știe firma': 'Write what you want your company to know',
  'Am primit': 'I have received it',
  'Butonul se activează după ce citești până la capăt.': 'The button works once you have read to the end.',
  'Semnează în chenar, apoi apasă „Am primit”.': 'Sign in the box, then tap “I have received it”.',
  'Alege cum folosești aplicația.': 'Choose how you use the app.',
  'Bifează acordul sau alege că nu folosești aplicația.': 'Tick the agreement, or choose not to use the app.',
  'Alege mai sus cum folosești aplicația.': 'Choose above how you use the app.',
  'Bifează mai sus acordul pentru locul telefonului sau alege că nu folosești aplicația.':
    'Above, tick that you agree to the use of your location, or choose that you do not use the app.',
  'Nu s-a trimis': 'Not sent',
  'Nu s-a putut trimite. Încearcă din nou.': 'It could not be sent. Try again.',
  'Nu s-a putut trimite. Încearcă din nou peste câteva minute.': 'It could not be sent. Try again in a few minutes.',
  'Nu avem legătură cu serverul. Verifică internetul și încearcă din nou.':
    'We cannot reach the server. Check your internet connection and try again.',
  'Răspunsul serverului nu poate fi citit.': 'The answer of the server cannot be read.',
  'Informarea nu s-a putut deschide.': 'The notice could not be opened.',
  'Firma pregătește informarea despre pontaj': 'Your company is preparing the time-recording notice',
  'Până o publică, telefonul nu îți ia locul, iar șeful de echipă te trece în pontaj. Când e gata, o găsești aici.':
    'Until it is published, the phone does not take your location and your team lead records your hours. When it is ready, you find it here.',
  Continuă: 'Continue',

  'Semnează cu degetul': 'Sign with your finger',
  'Spațiul pentru semnătură': 'Space for your signature',
  'Semnătura ta': 'Your signature',
  Șterge: 'Clear',

  'Documentele mele': 'My documents',
  'Intră în cont pentru a vedea documentele tale. Confirmările salvate pe telefon rămân păstrate.':
    'Sign in to see your documents. Confirmations saved on this phone stay there.',
  'Documentul nu s-a putut deschide.': 'The document could not be opened.',
  'Încă nu ai confirmat o informare despre pontaj.': 'You have not confirmed a time-recording notice yet.',
  'Trimite sau păstrează': 'Send or keep',
  'Schimbă alegerea': 'Change my choice',
} as const;
