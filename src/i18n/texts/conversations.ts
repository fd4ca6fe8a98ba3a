/**
 * Maps Romanian conversation texts, used as keys, to their English wording. A key has to match the
 * looked-up text character for character, including diacritics, the single “…” character and end
 * punctuation, so rewording the Romanian means changing the key too. Placeholders such as
 * {{count}}, {{title}} and {{seconds}} keep the same name on both sides, because a renamed one
 * would no longer match the value passed for it. Some sentences quote a button: “Tap New message”
 * and “Tap “Older messages”” repeat the English of 'Mesaj nou' and 'Mesaje mai vechi', so these
 * pairs change together. Without `as const`, the values are typed as plain strings.
 */
export const conversationTexts = {
  '1 nou': '1 new',
  '{{count}} noi': '{{count}} new',
  'Acces indisponibil': 'Access unavailable',
  'Accesul la conversație nu este disponibil. Discută cu responsabilul.':
    'Access to this conversation is not available. Talk to your supervisor.',
  'Accesul la mesaje trebuie verificat. Autentifică-te din nou.':
    'Your access to messages must be checked. Sign in again.',
  'Actualizează conversația': 'Refresh the conversation',
  'Actualizează lista cu internetul pornit. Mesajele trimise rămân în conversația locului de muncă sau a lucrării.':
    'Refresh the list with the internet on. Sent messages stay in the conversation of the workplace or task.',
  'Adaugă o legătură': 'Add a link',
  'Alege la ce se referă mesajul tău către birou.': 'Choose what your message to the office is about.',
  'Apasă Mesaj nou pentru a scrie biroului.': 'Tap New message to write to the office.',
  'Apasă „Mesaje mai vechi” pentru a continua.': 'Tap “Older messages” to continue.',
  Ascultă: 'Play',
  'Ascultă nota vocală': 'Play voice note',
  'Asistent de șantier': 'Worksite assistant',
  'Atașamentul nu poate fi verificat acum. Dacă nu a mai fost deschis pe acest telefon, este nevoie de internet.':
    'The attachment cannot be checked right now. If it has not been opened on this phone before, it needs the internet.',
  'Autentificare necesară': 'Sign-in required',
  'Autentifică-te pentru a deschide conversațiile.': 'Sign in to open your conversations.',
  'Camera nu este permisă. Activează permisiunea pentru a trimite fotografia.':
    'The camera is not allowed. Turn on the permission to send the photo.',
  'Caută locul de muncă sau lucrarea': 'Search for a workplace or task',
  'Caută în conversații': 'Search conversations',
  'Citit de birou': 'Read by the office',
  'Conversația cu biroul': 'Office conversation',
  'Conversația nu a putut fi actualizată. Mesajele locale rămân în siguranță.':
    'The conversation could not be updated. The messages on your phone are safe.',
  'Conversația nu poate fi citită acum. Verifică accesul și conexiunea.':
    'The conversation cannot be read right now. Check your access and connection.',
  Conversație: 'Conversation',
  'Conversație actualizată': 'Conversation up to date',
  'Conversație neactualizată': 'Conversation not up to date',
  'Conversații cu echipele': 'Team conversations',
  'Conversații cu oamenii din echipă': 'Conversations with your team',
  Coordonator: 'Coordinator',
  'Deschide conversația pentru a încărca și mesajele mai vechi.': 'Open the conversation to load older messages too.',
  'Deschide conversația: {{title}}': 'Open the conversation: {{title}}',
  'Deschide conversațiile cu echipa': 'Open your team conversations',
  'Deschide detaliile: {{title}}': 'Open the details: {{title}}',
  'Deschide fotografia': 'Open the photo',
  'Discutăm despre': 'We are talking about',
  Document: 'Document',
  'Dovada foto se salvează criptat pe telefon și se trimite automat când revine internetul.':
    'The photo proof is saved encrypted on your phone and sent automatically when the internet is back.',
  Echipa: 'Team',
  'Echipa s-a schimbat. Compune un mesaj nou după verificarea grupului.':
    'The team has changed. Check the group, then write a new message.',
  Echipament: 'Equipment',
  Echipe: 'Teams',
  'Echipele mele': 'My teams',
  'Elimină legătura': 'Remove link',
  'Elimină legătura din mesaj': 'Remove the link from the message',
  'Fotografia nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.':
    'The photo could not be saved on your phone. Check the free space and try again.',
  'Fotografiază dovada cerută': 'Take the requested proof photo',
  'Fotografie din conversație': 'Photo from the conversation',
  'Fără internet. Mesajele compuse într-un grup deja deschis se păstrează pe telefon.':
    'No internet. Messages written in a group that is already open are kept on your phone.',
  'Fără internet. Mesajele salvate rămân pe telefon.': 'No internet. Saved messages stay on your phone.',
  'Fără internet. Sunt afișate conversațiile disponibile pe acest telefon.':
    'No internet. The conversations available on this phone are shown.',
  'Fără internet. Vezi mesajele disponibile pe acest telefon.':
    'No internet. You see the messages available on this phone.',
  'Incident SSM': 'Safety incident',
  'Intră din nou în cont pentru a continua conversația.': 'Sign in again to continue the conversation.',
  'Istoricul continuă': 'There’s more history',
  'Istoricul este parțial. Actualizează conversația pentru a încerca din nou.':
    'The history is incomplete. Refresh the conversation to try again.',
  'Leagă de un subiect': 'Link to a subject',
  'Leagă mesajul de o lucrare sau cerere': 'Link the message to a task or request',
  'Lista este parțială. Poți deschide conversația și din detaliile locului de muncă sau ale lucrării.':
    'The list is incomplete. You can also open the conversation from the details of the workplace or task.',
  'Lista nu a putut fi actualizată. Încearcă din nou.': 'The list could not be updated. Try again.',
  'Loc de muncă': 'Workplace',
  'Locuri de muncă și lucrări': 'Workplaces and tasks',
  Lucrare: 'Task',
  'Mai multe echipe': 'More teams',
  'Mesageria este oprită temporar. Conversațiile salvate rămân disponibile.':
    'Messaging is paused for now. Saved conversations stay available.',
  'Mesaj nou': 'New message',
  'Mesaj pentru echipă': 'Message to the team',
  'Mesaj pentru toată echipa': 'Message to the whole team',
  'Mesaje mai vechi': 'Older messages',
  'Mesaje mai vechi disponibile': 'Older messages available',
  'Mesajele mai vechi nu au putut fi încărcate. Încearcă din nou.': "Older messages couldn't be loaded. Try again.",
  'Mesajele nu sunt disponibile acum': 'Messages are not available right now',
  'Mesajele salvate pe telefon nu pot fi citite acum.': 'The messages saved on your phone cannot be read right now.',
  'Mesajul este salvat pe telefon. Ciorna nu a putut fi curățată; reîncercarea păstrează aceeași trimitere.':
    'The message is saved on your phone. The draft could not be cleared; trying again does not send it twice.',
  'Mesajul nu a putut fi repus în coadă.': 'The message could not be queued again.',
  'Mesajul nu a putut fi salvat. Verifică sesiunea și încearcă din nou.':
    'The message could not be saved. Check your session and try again.',
  'Mesajul nu este încă salvat pe telefon. Textul a rămas aici; încearcă din nou.':
    'The message is not saved on your phone yet. The text is still here; try again.',
  'Microfonul nu a putut porni. Încearcă din nou după ce verifici permisiunea.':
    'The microphone could not start. Check the permission and try again.',
  'Microfonul nu este permis. Activează permisiunea pentru a trimite o notă vocală.':
    'The microphone is not allowed. Turn on the permission to send a voice note.',
  'Nicio conversație disponibilă aici': 'No conversation available here',
  'Nicio conversație încă': 'No conversations yet',
  'Niciun mesaj în această pagină.': 'No messages on this page.',
  'Niciun mesaj în acest fir': 'No messages in this thread',
  'Niciun rezultat': 'No results',
  'Nota vocală nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.':
    'The voice note could not be saved on your phone. Check the free space and try again.',
  'Nu am putut actualiza conversațiile. Încearcă din nou.': 'Could not update the conversations. Try again.',
  'Nu ești membru în nicio echipă din această pagină.': 'You are not a member of any team on this page.',
  'Nu putem actualiza conversația acum. Mesajele salvate rămân pe telefon.':
    "We can't update the conversation right now. Saved messages stay on your phone.",
  'Nu se poate trimite': 'Cannot be sent',
  'Oprește și trimite': 'Stop and send',
  'Oprește și trimite nota vocală': 'Stop and send the voice note',
  'Renunți la nota vocală?': 'Give up the voice note?',
  'Ce ai înregistrat nu se trimite și se pierde.': 'What you have recorded is not sent, and is lost.',
  'Continuă înregistrarea': 'Go on recording',
  'Da, renunț': 'Yes, give it up',
  'Fă din nou fotografia cerută': 'Take the requested photo again',
  'Telefonul a închis aplicația cât o făceai, așa că nu se știe sigur când și unde ai făcut-o. Nu a fost trimisă.':
    'Your phone closed the application while you were taking it, so nobody can be sure when and where you took it. It was not sent.',
  'Prima pagină': 'First page',
  Problemă: 'Problem',
  'Repartizările nu sunt disponibile. Conectează-te la internet pentru a le verifica.':
    'Your assignments are not available. Connect to the internet to check them.',
  'Reîncercarea nu a putut fi pornită.': 'The retry could not be started.',
  'Răspuns pentru coordonator': 'Reply to the coordinator',
  'Salvat în grup': 'Saved in the group',
  'Scrie primul mesaj. Discuția rămâne legată de acest subiect.':
    'Write the first message. The conversation stays linked to this subject.',
  'Scrie un mesaj…': 'Write a message…',
  'Se deschide conversația…': 'Opening the conversation…',
  'Se retrimite automat': 'Resending automatically',
  'Se trimite': 'Sending',
  'Se înregistrează · {{seconds}}s din 120s': 'Recording · {{seconds}}s of 120s',
  'Stare necunoscută': 'Unknown status',
  'Temporar oprită': 'Paused for now',
  'Textul netrimis din această conversație va fi șters numai de pe acest telefon.':
    'The unsent text of this conversation will be deleted from this phone only.',
  Trimis: 'Sent',
  Trimite: 'Send',
  'Trimite mesajul echipei': 'Send the message to the team',
  'Trimite o fotografie': 'Send a photo',
  'Trimite răspunsul': 'Send the reply',
  'Trimite un mesaj, o fotografie sau o înregistrare vocală.': 'Send a message, a photo or a voice recording.',
  'Trimitere neconfirmată': 'Delivery not confirmed',
  'Trimiterea este oprită temporar. Mesajele deja salvate rămân pe telefon.':
    'Sending is paused for now. Messages that are already saved stay on your phone.',
  'Ultimele mesaje': 'Latest messages',
  'Încearcă din nou trimiterea mesajului': 'Try sending the message again',
  'Încearcă un alt nume.': 'Try another name.',
  'Închide fotografia': 'Close the photo',
  'Înregistrarea nu poate fi redată acum. Încearcă din nou.': 'The recording cannot be played right now. Try again.',
  'Înregistrează cel puțin o secundă, apoi apasă din nou microfonul pentru a trimite.':
    'Record at least one second, then tap the microphone again to send.',
  'Înregistrează notă vocală': 'Record a voice note',
  'Ștergi ciorna conversației?': "Delete the conversation's draft?",
};
