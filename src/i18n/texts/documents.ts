/**
 * Maps Romanian texts about reading, signing and saving documents to English, including the
 * messages for failed loads, refused confirmations and lack of space. Names in double braces must
 * be the same in key and value, since the value filled in is matched by name: {{opened}} and
 * {{count}} turn 'Pages opened: {{opened}} of {{count}}' into 'Pages opened: 2 of 5'. The accuracy
 * fragment starts with its own comma, so it fits straight after a text ending in {{accuracy}}: 12
 * meters reads 'Location verified through the private archive, approximate accuracy 12 m', and an
 * empty value leaves no stray punctuation. Keep that comma in both languages.
 */
export const documentTexts = {
  Reîncarcă: 'Reload',
  Semnate: 'Signed',
  'Verificăm documentele active…': 'Checking active documents…',
  'Documentele nu sunt disponibile': 'Documents are unavailable',
  'Documentul cerut nu mai este disponibil pentru semnare': 'The requested document is no longer available for signing',
  'Poate fi deja confirmat, expirat sau retras. Nu am deschis alt document în locul lui.':
    'It may already be confirmed, expired or withdrawn. We have not opened another document in its place.',
  'Vezi toate documentele': 'See all documents',
  'Nimic de semnat acum': 'Nothing to sign right now',
  'Documentele trimise de responsabil pentru confirmare vor apărea aici.':
    'Documents your supervisor sends for confirmation will appear here.',
  'Valabil pentru semnare până la': 'Can be signed until',
  Confirmare: 'Confirmation',
  Descriere: 'Description',
  Data: 'Date',
  'Nume muncitor': 'Worker name',
  'Tip instructaj': 'Training type',
  Observații: 'Notes',
  'Confirmări cerute': 'Required confirmations',
  'Versiunea {{version}} · verificată': 'Version {{version}} · verified',
  'Textul de mai sus este cel păstrat împreună cu semnătura ta.': 'The text above is the one kept with your signature.',
  'PDF-ul original și textul de mai sus sunt păstrate împreună cu semnătura ta.':
    'The original PDF and the text above are kept with your signature.',
  'Se verifică dovada de poziție…': 'Checking location evidence…',
  'Poziție simulată detectată — va necesita verificare': 'Simulated location detected. It will need a review',
  'Poziția nu este disponibilă; semnarea păstrează sincer această stare':
    'Location is unavailable; the signature records this as it is',
  ', precizie aproximativă {{meters}} m': ', approximate accuracy {{meters}} m',
  'Punct GPS din arhiva verificată{{accuracy}}; starea de simulare nu a fost raportată':
    'GPS point from the verified archive{{accuracy}}; simulation status was not reported',
  'Poziție verificată prin arhiva privată{{accuracy}}': 'Location verified through the private archive{{accuracy}}',
  'Am citit această versiune și o confirm în cadrul firmei. Înțeleg că aceasta nu este o semnătură electronică calificată.':
    'I have read this version and confirm it within the company. I understand that this is not a qualified electronic signature.',
  'Confirmă documentul': 'Confirm document',
  'Semnătura este salvată pe telefon': 'Your signature is saved on this phone',
  'Așteaptă confirmarea serverului. Retrimiterea folosește exact aceeași semnătură și nu creează una nouă.':
    "It is waiting for the server's confirmation. Resending uses exactly the same signature and does not create a new one.",
  'Verifică și retrimite confirmarea': 'Check and resend confirmation',
  'Documentul {{number}} a fost confirmat de server.': 'Document {{number}} was confirmed by the server.',
  'Copia și semnătura ta sunt păstrate în documentele semnate. Nu trebuie să semnezi din nou.':
    'The copy and your signature are kept in your signed documents. You do not need to sign again.',
  'Vezi documentele semnate': 'See signed documents',
  'Documentul original': 'Original document',
  'Copie verificată pe telefon. Disponibilă și fără internet.': 'Verified copy on this phone. Also available offline.',
  'Acest PDF este afișat ca imagine, fără text accesibil pentru cititorul de ecran. Cere responsabilului o versiune accesibilă înainte de semnare.':
    'This PDF is shown as an image, without text for a screen reader. Ask your supervisor for an accessible version before signing.',
  'Pagina anterioară': 'Previous page',
  'Pagina următoare': 'Next page',
  'Pagina {{page}} din {{count}}': 'Page {{page}} of {{count}}',
  'Mărește pagina': 'Zoom in',
  'Pagina întreagă': 'Whole page',
  'Imagine PDF: {{page}}. Textul nu este disponibil pentru cititorul de ecran.':
    'PDF image: {{page}}. The text is not available to a screen reader.',
  'Pregătim pagina…': 'Preparing the page…',
  'Pagina nu este disponibilă': 'The page is unavailable',
  'Pagini deschise: {{opened}} din {{count}}': 'Pages opened: {{opened}} of {{count}}',
  'Parcurge toate paginile înainte să confirmi documentul.': 'Go through every page before you confirm the document.',
  'Confirmările tale, păstrate pe server. Alege una pentru a citi documentul.':
    'Your confirmations, kept on the server. Choose one to read the document.',
  'Ultimul PDF semnat salvat pe acest telefon. Pentru istoricul complet, reconectează internetul.':
    'The last signed PDF saved on this phone. Reconnect to the internet for the full history.',
  'Document semnat': 'Signed document',
  'Data nu este disponibilă': 'Date unavailable',
  'Deschide copia': 'Open copy',
  'Nu ai un PDF semnat salvat pe acest telefon.': 'You have no signed PDF saved on this phone.',
  'Deschide un PDF din Semnate cu internet pentru a păstra o copie aici.':
    'Open a PDF from Signed while online to keep a copy here.',
  'Încă nu ai documente semnate': 'No signed documents yet',
  'După confirmarea serverului, documentele tale vor apărea aici.':
    'Your documents will appear here once the server has confirmed them.',
  'Mai multe documente': 'More documents',
  'Înapoi la documentele semnate': 'Back to signed documents',
  'Confirmat la {{date}}': 'Confirmed on {{date}}',
  'Copie salvată pe telefon. Istoricul complet este disponibil cu internet.':
    'Copy saved on this phone. The full history is available online.',
  'Confirmarea ta este păstrată pe server.': 'Your confirmation is kept on the server.',
  'Copie doar pentru citire. Nu trebuie să semnezi din nou.': 'Read-only copy. You do not need to sign again.',
  'Numărul confirmării': 'Confirmation number',
  'Salvează copia PDF': 'Save PDF copy',
  'Pregătim copia…': 'Preparing the copy…',
  'Deschide PDF-ul': 'Open PDF',
  'PDF salvat în folderul ales.': 'PDF saved in the chosen folder.',
  'PDF-ul este salvat. Deschide-l din folderul ales cu o aplicație pentru PDF.':
    'The PDF is saved. Open it from the chosen folder with a PDF app.',
  'Nu putem afișa documentul complet. Cere responsabilului să verifice documentul și atașamentele înainte de semnare.':
    'We cannot show the whole document. Ask your supervisor to check the document and its attachments before signing.',
  'Documentul s-a schimbat sau invitația a expirat. Reîncarcă versiunea curentă înainte de semnare.':
    'The document has changed or the invitation has expired. Reload the current version before signing.',
  'Nu mai ai acces la document. Cere responsabilului o copie.':
    'You no longer have access to the document. Ask your supervisor for a copy.',
  'Ai nevoie de versiunea nouă a aplicației pentru acest PDF. Cere firmei actualizarea.':
    'You need the new app version for this PDF. Ask your company for the update.',
  'Nu avem suficient spațiu pentru PDF. Eliberează spațiu și încearcă din nou; pontajele rămân păstrate.':
    'There is not enough space for the PDF. Free up space and try again; your attendance records are kept.',
  'PDF-ul nu este încă salvat pe telefon. Conectează-te la internet pentru prima descărcare.':
    'The PDF is not saved on this phone yet. Connect to the internet for the first download.',
  'Cititorul încheie pagina anterioară. Încearcă din nou.': 'The reader is finishing the previous page. Try again.',
  'PDF-ul nu a putut fi încărcat. Verifică internetul și încearcă din nou.':
    'The PDF could not be loaded. Check your internet connection and try again.',
  'Nu putem afișa PDF-ul complet. Încearcă din nou sau cere responsabilului o copie care poate fi citită.':
    'We cannot show the whole PDF. Try again or ask your supervisor for a readable copy.',
  'Ai nevoie de internet pentru prima descărcare. Documentul semnat este păstrat pe server.':
    'You need internet for the first download. The signed document is kept on the server.',
  'Salvarea nu a reușit. Șterge copia incompletă din folderul ales și încearcă din nou.':
    'Saving failed. Delete the incomplete copy from the chosen folder and try again.',
  'Nu putem confirma spațiul necesar. Eliberează spațiu pe telefon și încearcă din nou; pontajele sunt păstrate.':
    'We cannot confirm there is enough space. Free up space on your phone and try again; your attendance records are kept.',
  'Sesiunea s-a schimbat. Redeschide documentul înainte de descărcare.':
    'Your session has changed. Reopen the document before downloading.',
  'Copia PDF nu poate fi verificată. Reîncarcă documentul sau cere ajutor responsabilului.':
    'The PDF copy cannot be verified. Reload the document or ask your supervisor for help.',
  'PDF-ul nu a fost salvat. Verifică internetul și încearcă din nou.':
    'The PDF was not saved. Check your internet connection and try again.',
  'Nu mai ai acces la acest șantier. Cere responsabilului o copie a documentului.':
    'You no longer have access to this site. Ask your supervisor for a copy of the document.',
  'Contul tău nu este legat corect de documente. Cere administratorului să verifice atribuirea.':
    'Your account is not linked to the documents correctly. Ask your administrator to check the assignment.',
  'Sesiunea trebuie revalidată. Redeschide aplicația sau autentifică-te din nou.':
    'Your session needs to be checked again. Reopen the app or sign in again.',
  'Documentele nu au putut fi încărcate. Verifică conexiunea și încearcă din nou. Dacă problema persistă, cere administratorului să verifice serviciul; datele salvate rămân pe telefon.':
    'The documents could not be loaded. Check your connection and try again. If the problem continues, ask your administrator to check the service; saved data stays on this phone.',
  'Fără internet nu putem verifica documentele de semnat. Conectează-te pentru a le încărca.':
    "We cannot check for documents to sign while you're offline. Connect to load them.",
  'Nu avem încă o confirmare de la server. Dacă semnătura a fost salvată pe telefon, o poți retrimite fără să semnezi din nou.':
    'We have no confirmation from the server yet. If your signature was saved on this phone, you can resend it without signing again.',
  'Serverul a refuzat confirmarea: documentul a expirat sau s-a schimbat. Reîncarcă lista înainte de a semna.':
    'The server refused the confirmation: the document has expired or changed. Reload the list before signing.',
  'Serverul nu a confirmat încă semnătura. Păstrăm exact versiunea aprobată; verifică internetul sau cere administratorului să verifice documentul.':
    'The server has not confirmed the signature yet. We keep exactly the version you approved; check your internet connection or ask your administrator to check the document.',
} as const;
