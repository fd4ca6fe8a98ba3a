/** Signing in, and the pages that ask for it. */
export const signInTexts = {
  'Pontajul tău, simplu și corect.': 'Your attendance, simple and correct.',
  'Ești muncitor?': 'Are you a worker?',
  'Deschide linkul primit de la firmă. Intri fără parolă.':
    'Open the link you received from your company. You sign in without a password.',
  'Cont de birou': 'Office account',
  Email: 'Email',
  'nume@firma.ro': 'name@example.com',
  Parolă: 'Password',
  Conectare: 'Sign in',
  'Completează email-ul și parola': 'Enter your email and password',
  'Verifică email-ul și parola sau deschide linkul primit de la firmă.':
    'Check your email and password, or open the link you received from your company.',
  'Prea multe încercări. Încearcă din nou peste câteva minute.': 'Too many attempts. Try again in a few minutes.',
  'Nu s-a putut conecta la server. Verifică internetul și încearcă din nou.':
    'Could not reach the server. Check your internet connection and try again.',
  'Conectarea nu a reușit. Încearcă din nou sau cere firmei un link de acces.':
    'Sign-in failed. Try again, or ask your company for a sign-in link.',

  'Ești încă pontat la {{site}}, din {{time}}.': 'You are still checked in at {{site}}, since {{time}}.',
  'Am terminat': 'I have finished',
  'O parte din pontaj nu a ajuns încă la firmă. Se trimite după ce intri în cont.':
    'Part of the attendance has not reached your company yet. It is sent once you sign in.',
  'Ai plecat de la {{site}} la {{time}}. Ora e salvată pe telefon și ajunge la firmă după ce intri în cont.':
    'You left {{site}} at {{time}}. The time is saved on this phone and reaches your company once you sign in.',
  'Ai plecat de la {{site}} la {{time}}. Ora e salvată pe telefon și ajunge la firmă după ce actualizezi aplicația.':
    'You left {{site}} at {{time}}. The time is saved on this phone and reaches your company once you update the app.',

  'Verificăm invitația în siguranță.': 'We are checking your invitation securely.',
  'Se autentifică…': 'Signing in…',
  'Verificăm link-ul tău': 'We are checking your link',
  'Bine ai venit': 'Welcome',
  'Te-am conectat. Se deschide aplicația…': 'You are signed in. Opening the app…',
  'SE DESCHIDE': 'OPENING',
  'Linkul nu a funcționat': 'The link did not work',
  'Continuă ca {{name}}': 'Continue as {{name}}',
  'Mergi la conectare': 'Go to sign-in',
  'Linkul este pentru {{name}}': 'This link is for {{name}}',
  'Linkul este al altui muncitor.': 'This link belongs to another worker.',
  'Acum telefonul înregistrează pentru {{name}}.': 'The phone now records for {{name}}.',
  'Ultima dată telefonul a fost al altui muncitor.': 'The phone was last used by another worker.',
  'E în tură la {{site}}, din {{time}}. Încheie tura înainte, altfel rămâne deschisă.':
    'On shift at {{site}} since {{time}}. End the shift first, or it stays open.',
  'E încă în tură la {{site}}, din {{time}}. Dacă intri tu, telefonul nu mai vede plecarea.':
    'Still on shift at {{site}}, since {{time}}. If you sign in, the phone no longer sees the departure.',
  'Din contul folosit până acum, o parte din pontaj nu a ajuns la firmă. Se trimite abia la următoarea intrare în acel cont, pe acest telefon.':
    'Part of the attendance of the account used until now has not reached the company. It is only sent at the next sign-in to that account on this phone.',
  'Treci la contul: {{name}}': 'Switch to {{name}}',
  'Intru ca {{name}}': 'Sign in as {{name}}',
  'Linkul nu corespunde unei invitații active. Cel mai probabil e greșit, stricat sau nu vine de la firmă. Cere un link nou de la administrator.':
    'This link does not match an active invitation. It may be incorrect, damaged or from an invalid source. Ask your administrator for a new link.',
  'Linkul a expirat. Cere un link nou de la administrator.':
    'This link has expired. Ask your administrator for a new link.',
  'Linkul a fost deja folosit. Cere un link nou de la administrator.':
    'This link was used by an older sign-in flow. Ask your administrator for a new link.',
  'Linkul e incomplet. Deschide din nou mesajul primit sau cere un link nou.':
    'This link is incomplete. Open the message you received again, or ask for a new link.',
  'Contul tău e dezactivat. Administratorul îl poate reactiva sau îți poate trimite un link nou.':
    'Your account is deactivated. Your administrator can reactivate it or send you a new link.',
  'Invitația nu mai corespunde unui cont valid. Cere un link nou de la administrator.':
    'This invitation no longer matches a valid account. Ask your administrator for a new link.',
  'Serverul a răspuns greșit. Încearcă din nou; dacă se repetă, anunță administratorul.':
    'The server returned an invalid response. Try again; if the problem persists, report it.',
  'Intrarea nu s-a putut încheia. Încearcă din nou sau cere un link nou.':
    'Sign-in could not be completed. Try again, or ask for a new link.',
  'Linkul nu corespunde unei invitații active. Cere un link nou de la administrator.':
    'This link does not match an active invitation. Ask your administrator for a new link.',
  'Cere un link nou de la administrator dacă eroarea continuă.':
    'Ask your administrator for a new link if the error continues.',

  'Se verifică sesiunea și permisiunile...': 'Checking your session and permissions…',
  'Se deschide aplicația...': 'Opening the app…',
  'Se verifică accesul…': 'Checking access…',
  'Intră în cont pentru a vedea orele tale. Pontajele salvate pe telefon rămân păstrate.':
    'Sign in to see your hours. Attendance saved on this phone stays there.',

  'Credențiale invalide': 'Invalid credentials',
  'Prea multe încercări': 'Too many attempts',
  'Nu există conexiune la internet': 'There is no internet connection',
  'Conexiunea a expirat. Încearcă din nou.': 'The connection timed out. Try again.',
  'Eroare de server. Încearcă din nou.': 'Server error. Try again.',
  'Sesiunea a expirat. Autentifică-te din nou.': 'Your session has expired. Sign in again.',
  'Serverul a returnat un răspuns invalid. Încearcă din nou.': 'The server returned an invalid response. Try again.',
  'Linkul de acces este invalid.': 'The sign-in link is invalid.',
  'Linkul de acces a expirat. Cere unul nou.': 'The sign-in link has expired. Ask for a new one.',
  'Linkul a fost deja folosit. Cere unul nou.': 'The link was already used. Ask for a new one.',
  'Link invalid - lipsește token-ul': 'Invalid link - the token is missing',
  'Contul de muncitor nu a fost găsit': 'The worker account was not found',
  'Contul de muncitor este dezactivat': 'The worker account is deactivated',
  'Compania nu a fost găsită': 'The company was not found',
  'Token lipsă': 'Token missing',
} as const;
