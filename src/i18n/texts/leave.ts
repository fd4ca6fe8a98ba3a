/**
 * Pairs Romanian leave-request sentences with English ones, from leave types and balance through
 * the saved form and sending to withdrawal. The wording keeps apart states that must not blur when
 * edited: a form saved on the phone is not sent, a request waiting to be sent is not approved, and
 * a saved withdrawal is not yet confirmed. Pending requests are described as not deducted from the
 * balance. Some entries are fragments whose trailing '·' is part of both key and value, so
 * trimming it breaks the lookup or the joined line. Numbers follow each language, as '5.000'
 * becomes '5,000'. No entry takes a placeholder.
 */
export const leaveTexts = {
  'Concediu de odihnă': 'Annual leave',
  'Concediu medical': 'Sick leave',
  'Concediu fără plată': 'Unpaid leave',
  'Îngrijire copil': 'Childcare leave',
  'Cerere de concediu': 'Leave request',

  'Sold CO înregistrat ·': 'Recorded annual leave balance ·',
  'folosite ·': 'used ·',
  înregistrate: 'recorded',
  'Cererile în așteptare nu sunt scăzute din acest sold.': 'Pending requests are not deducted from this balance.',
  'Se verifică soldul înregistrat…': 'Checking the recorded balance…',
  'Soldul de concediu apare când revine internetul.': 'Your leave balance appears when the internet is back.',
  'Cererile și soldul nu pot fi verificate acum. Nu presupunem că lipsesc sau că au fost aprobate.':
    'Your requests and balance cannot be checked right now. That does not mean that they are missing or approved.',

  'Așteaptă trimiterea, nu sunt încă aprobate.': 'Waiting to be sent, not approved yet.',
  'În locul celei refuzate': 'In place of the refused one',
  'Reîncearcă trimiterea': 'Retry sending',
  'Cererile salvate pe telefon nu pot fi citite momentan.':
    'The requests saved on your phone cannot be read right now.',
  'Se verifică cererile salvate…': 'Checking saved requests…',
  'Alege prima și ultima zi, în ordine.': 'Choose the first and last day, in order.',
  'Intră din nou în cont pentru a trimite cererea.': 'Sign in again to send the request.',
  'Cererea nu a fost salvată. Verifică spațiul telefonului și încearcă din nou.':
    "The request was not saved. Check your phone's storage and try again.",
  'Retragerea nu a fost salvată. Verifică spațiul telefonului și încearcă din nou.':
    "The withdrawal was not saved. Check your phone's storage and try again.",
  'Trimiterea nu s-a încheiat. Cererile rămân salvate pe telefon.':
    'Sending did not finish. Your requests stay saved on your phone.',
  'Formularul nu a fost șters. Încearcă din nou.': 'The form was not deleted. Try again.',

  'Se verifică formularul salvat…': 'Checking the saved form…',
  'Formularul salvat nu poate fi citit. Reîncearcă înainte de a începe altul.':
    'The saved form cannot be read. Try again before you start another.',
  'Reîncearcă citirea formularului': 'Retry reading the form',
  'Ultima modificare a formularului nu a fost salvată. Păstrează pagina deschisă și reîncearcă.':
    'Your last change to the form was not saved. Keep this page open and try again.',
  'Reîncearcă salvarea formularului': 'Retry saving the form',
  'Se salvează formularul pe telefon…': 'Saving the form on your phone…',
  'Formular salvat pe telefon. Nu este trimis.': 'Form saved on your phone. It has not been sent.',
  'Reia cererea începută. Păstrăm aceeași perioadă și aceleași detalii pentru a evita dublarea.':
    'Resume the request you started. We keep the same dates and details to avoid a duplicate.',
  'Detalii pentru responsabil (opțional)': 'Details for your manager (optional)',
  'Cel mult 5.000 de caractere.': 'Up to 5,000 characters.',
  'Se salvează…': 'Saving…',
  'Reia aceeași cerere': 'Resume the same request',
  'Trimite cererea': 'Send request',
  'Renunță la formularul salvat': 'Discard the saved form',
  'Ștergi formularul de concediu?': 'Delete the leave form?',
  'Se șterge doar formularul de pe acest telefon. Cererile trimise sau în așteptare rămân păstrate.':
    'Only the form on this phone is deleted. Requests that are sent or waiting are kept.',
  'Da, șterge formularul': 'Yes, delete the form',
  'Păstrează formularul': 'Keep the form',

  'Cererile tale': 'Your requests',
  'Se încarcă…': 'Loading…',
  'Mai multe cereri': 'More requests',
  'Răspuns:': 'Reply:',
  'Retrage cererea': 'Withdraw request',
  'O cerere retrasă nu mai poate fi aprobată.': 'A withdrawn request can no longer be approved.',
  'Confirmă retragerea': 'Confirm withdrawal',
  'Păstrează cererea': 'Keep the request',
  'Retragere în așteptare': 'Withdrawal pending',
  'Salvată pe telefon. Așteptăm confirmarea retragerii.':
    'Saved on your phone. Waiting for the withdrawal to be confirmed.',
  'Retragere de verificat': 'Withdrawal needs review',
  'Cererea s-a schimbat între timp. Discută cu responsabilul; retragerea nu este confirmată.':
    'The request has changed meanwhile. Talk to your manager; the withdrawal is not confirmed.',
} as const;
