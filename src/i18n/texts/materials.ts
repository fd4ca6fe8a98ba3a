/**
 * Translates Romanian texts for materials: requesting, declaring use, confirming receipts,
 * approving and withdrawing. Placeholders match by name, not position, so 'mai vin {{amount}}' can
 * become '{{amount}} still to come'. Some messages quote a label translated by another entry: 'A
 * venit mai mult' gives 'More came', and the over-quantity messages tell the user to tick “More
 * came”, so both must change together. Quantity hints differ on purpose of use: declared use must
 * be positive, while a receipt line also accepts 0, both with at most 3 decimals. Without a const
 * assertion, the values here have type string and stay assignable, though the key names are still
 * known to the compiler.
 */
export const materialTexts = {
  Material: 'Material',
  'Am folosit material': 'I used material',
  'Cererea este păstrată; suportul trebuie să verifice identitatea lucrătorului.':
    'The request is kept; support has to verify the worker’s identity.',
  'Cererea este păstrată pe telefon, dar serverul a refuzat-o.':
    'The request is kept on the phone, but the server refused it.',
  'Cererea este păstrată pe telefon și poate fi retrimisă în siguranță.':
    'The request is kept on the phone and can safely be resent.',

  'Ce material?': 'Which material?',
  'Ex: adeziv gresie': 'E.g. tile adhesive',
  'Alege {{name}}': 'Choose {{name}}',
  'Din catalogul firmei.': 'From the company’s catalogue.',
  'Catalogul se caută doar cu internet.': 'The catalogue can only be searched online.',
  'Alege materialul din catalog.': 'Choose the material from the catalogue.',
  'Alege din catalog sau scrie liber; gestionarul îl potrivește.':
    'Choose from the catalogue or type freely; the storekeeper will match it.',

  'Loc de muncă {{name}}': 'Work location {{name}}',
  'Vezi locațiile mele': 'See my locations',
  'Se verifică locațiile repartizate…': 'Checking your assigned locations…',
  'Fără internet. Nu avem încă lista verificată a locațiilor tale. Reconectează telefonul; formularul rămâne aici.':
    'No internet. We do not have the verified list of your locations yet. Reconnect the phone; the form stays here.',
  'Nu ai locații planificate sau în execuție repartizate. Cere responsabilului să verifice repartizarea.':
    'You have no planned or active locations assigned. Ask your supervisor to check the assignment.',
  'Accesul contului trebuie verificat. Intră din nou în cont înainte de a trimite; formularul salvat rămâne pe telefon.':
    'Your account’s access has to be checked. Sign in again before sending; the saved form stays on the phone.',
  'Nu am putut verifica locațiile. Verifică internetul și redeschide Materiale; formularul salvat rămâne pe telefon.':
    'We could not check the locations. Check the internet and reopen Materials; the saved form stays on the phone.',
  'Repartizarea pentru materiale nu este confirmată. Cere responsabilului să verifice accesul la locație.':
    'Your assignment for materials is not confirmed. Ask your supervisor to check your access to the location.',
  'Locația salvată nu mai este disponibilă. Alege o locație repartizată înainte de a trimite.':
    'The saved location is no longer available. Choose an assigned location before sending.',
  'Locații din ultima verificare. Serverul verifică din nou repartizarea când revine internetul.':
    'Locations from the last check. The server checks the assignment again when the internet is back.',
  'Lista locațiilor este parțială. Dacă lipsește locația ta, cere responsabilului să verifice repartizarea.':
    'The list of locations is partial. If yours is missing, ask your supervisor to check the assignment.',

  'Cererea {{number}}': 'Request {{number}}',
  'Se pregătește': 'Being prepared',
  'Gata de ridicare': 'Ready for pickup',
  Anulată: 'Cancelled',
  'În procesare': 'Being processed',
  'Trimisă · așteaptă aprobare': 'Sent · awaiting approval',
  'Aprobată · urmează pregătirea': 'Approved · preparation follows',
  'Se pregătește · gata curând': 'Being prepared · ready soon',
  'Gata de ridicare · ridici de la magazie': 'Ready for pickup · collect it from the store',
  'Livrată pe {{date}}': 'Delivered on {{date}}',
  'Ai confirmat primirea': 'You confirmed the receipt',
  'Respinsă de responsabil': 'Rejected by your supervisor',
  'Trimisă pe {{date}}': 'Sent on {{date}}',

  'Se verifică…': 'Checking…',
  'Cerere nouă': 'New request',
  'Cerere nouă de materiale': 'New material request',
  'Cererea este salvată pe telefon și se trimite automat. Nu avem încă confirmarea primirii.':
    'The request is saved on the phone and is sent automatically. We do not have the confirmation of receipt yet.',
  'Cererea ajunge direct la responsabilul tău.': 'The request goes straight to your supervisor.',
  'Pentru ce loc de muncă?': 'For which work location?',
  'Pentru ce lucrare? (opțional)': 'For which task? (optional)',
  'Ce + cât': 'What and how much',
  'cât?': 'how much?',
  'Unitatea de măsură': 'Unit of measure',
  'Unitate {{unit}}': 'Unit {{unit}}',
  Critic: 'Critical',
  'Detalii (opțional)': 'Details (optional)',
  'Trimite cererea de materiale': 'Send the material request',
  'Se trimite singură când ai net. Vezi statusul aici.':
    'It sends itself when you are online. You can see its status here.',
  'Cererea nu a putut fi salvată pe telefon. Încearcă din nou.':
    'The request could not be saved on the phone. Try again.',
  'Înregistrarea pregătită se reîncearcă folosind aceleași date.': 'The prepared record is retried with the same data.',
  'Nu s-a putut salva pe telefon. Încearcă din nou.': 'It could not be saved on the phone. Try again.',

  'Am notat': 'Noted',
  'E salvat pe telefon și se trimite singur când ai net. Dacă registrul arată mai puțin, gestionarul vede declarația și o înregistrează.':
    'It is saved on the phone and sends itself when you are online. If the register shows less, the storekeeper sees the declaration and records it.',
  'Spune ce ai folosit azi, ca să iasă din stocul șantierului.':
    'Say what you used today, so that it leaves the site’s stock.',
  'Spune ce ai folosit, ca să iasă din stocul șantierului.': 'Say what you used, so that it leaves the site’s stock.',
  'Pe ce șantier?': 'On which site?',
  'Cât?': 'How much?',
  'Virgulă sau punct pentru zecimale, fără separatori de mii.': 'Comma or point for decimals, no thousands separators.',
  'Cantitatea folosită': 'Quantity used',
  'Scrie o cantitate pozitivă, cu cel mult 3 zecimale.': 'Write a positive quantity with at most 3 decimals.',
  'Cantitate: {{quantity}} {{unit}}.': 'Quantity: {{quantity}} {{unit}}.',
  'Ziua înregistrării: {{date}}': 'Day of the record: {{date}}',
  'Salvează ce am folosit': 'Save what I used',
  'Reia aceeași înregistrare': 'Resume the same record',

  'Ce ai primit efectiv?': 'What did you actually receive?',
  'Scrie cât ai primit în total pentru fiecare articol, inclusiv primirile deja confirmate. Poți confirma și o primire parțială; restul rămâne de rezolvat.':
    'Write how much you received in total of each item, including receipts already confirmed. You can also confirm a partial receipt; the rest stays open.',
  'Înainte, rămăsese de primit: {{amount}}.': 'Before, this was still to arrive: {{amount}}.',
  'Există o confirmare în curs. Reîncercăm exact aceleași cantități până primim răspunsul serverului.':
    'A confirmation is under way. We retry exactly the same quantities until the server answers.',
  '(livrat: {{quantity}})': '(delivered: {{quantity}})',
  'Cantitate primită {{name}}': 'Quantity received {{name}}',
  'Confirmă cantitățile primite': 'Confirm the quantities received',
  'Confirmarea salvată nu a putut fi citită. Reîncearcă fără a crea o comandă nouă.':
    'The saved confirmation could not be read. Try again without creating a new one.',
  'Livrarea s-a schimbat. Reîncarcă cererea înainte de confirmare.':
    'The delivery has changed. Reload the request before confirming.',
  'Nu am primit confirmarea exactă de la server. Reîncearcă aceeași comandă când ai conexiune.':
    'We did not get the exact confirmation from the server. Retry the same one when you are connected.',

  'De primit pe șantier · {{count}}': 'To receive on site · {{count}}',
  'Lista poate fi incompletă; întreabă și la birou.': 'The list may be incomplete; ask at the office too.',
  'Vine spre {{site}}': 'On its way to {{site}}',
  șantier: 'site',
  'De la {{source}}': 'From {{source}}',
  depozit: 'warehouse',
  'primit în parte': 'partly received',
  'Tu l-ai trimis; primirea o confirmă altcineva de pe șantier.':
    'You sent it; somebody else on the site confirms its arrival.',
  'Am primit materialul': 'I received the material',
  'De la {{supplier}} · {{number}}': 'From {{supplier}} · {{number}}',
  'pentru cererea {{number}}': 'for request {{number}}',
  'vine {{day}}': 'arrives {{day}}',
  'Am primit comanda de la {{supplier}}': 'I received the order from {{supplier}}',
  'Cererea ta {{number}} a ajuns': 'Your request {{number}} has arrived',
  'Cererea {{number}} a fost livrată': 'Request {{number}} was delivered',
  'Cerută de {{name}}': 'Requested by {{name}}',
  'Confirmă primirea': 'Confirm the receipt',
  'Scrie cât a ajuns din fiecare. Ce lipsește rămâne pe drum și îl vede depozitul.':
    'Write how much of each arrived. What is missing stays on its way, and the warehouse sees it.',
  'trimis {{amount}}': 'sent {{amount}}',
  'Confirm ce am primit': 'Confirm what I received',
  'Ce a venit de la {{supplier}}?': 'What came from {{supplier}}?',
  'Numără ce a descărcat camionul. Ce lipsește rămâne comandat; biroul vede diferența.':
    'Count what the truck unloaded. What is missing stays on order; the office sees the difference.',
  'mai vin {{amount}}': '{{amount}} still to come',
  'Confirm ce a venit': 'Confirm what came',
  'Scrie 0 sau o cantitate pozitivă, cu cel mult 3 zecimale.':
    'Write 0 or a positive quantity with at most 3 decimals.',
  'Cantitatea maximă este un miliard.': 'The largest quantity is one billion.',
  'Se confirmă {{amount}}.': 'You are confirming {{amount}}.',
  'A venit mai mult': 'More came',
  'A venit mai mult {{name}}': 'More came {{name}}',
  'Ai scris mai mult decât mai vine: bifează „A venit mai mult” la rândul acela.':
    'You wrote more than is still to come: tick “More came” on that line.',
  'Nr. avizului (opțional)': 'Delivery note no. (optional)',
  'Numărul avizului': 'Delivery note number',
  'Fotografiază avizul': 'Photograph the delivery note',
  'Avizul e fotografiat · refă poza': 'Delivery note photographed · retake',
  'Notă (opțional): ce lipsea, ce era spart': 'Note (optional): what was missing, what was broken',
  'Notă la primire': 'Note on what you received',
  'Primirea e confirmată; materialul e în stocul șantierului.':
    'The receipt is confirmed; the material is in the site’s stock.',
  'Primirea e confirmată; materialul e în stocul șantierului. Biroul face NIR-ul.':
    'The receipt is confirmed; the material is in the site’s stock. The office writes the goods receipt note.',
  'Nu ai internet. Pornește datele mobile sau Wi-Fi ca să confirmi primirea.':
    'No internet. Turn on mobile data or Wi-Fi to confirm the receipt.',
  'Poza avizului se trimite doar cu internet. Poți confirma primirea și fără ea.':
    'The delivery note’s photo can only be sent online. You can confirm the receipt without it.',
  'Poza nu s-a trimis. Încearcă din nou sau confirmă fără ea.':
    'The photo was not sent. Try again or confirm without it.',
  'Altcineva a confirmat între timp. Lista s-a actualizat; verifică ce a mai rămas.':
    'Somebody else has confirmed meanwhile. The list is up to date; check what is left.',
  'Tu ai trimis materialul; primirea o confirmă altcineva de pe șantier.':
    'You sent the material; somebody else on the site confirms its arrival.',
  'Ai scris mai mult decât a mai rămas de primit.': 'You wrote more than is left to receive.',
  'Nu mai ești repartizat pe acest șantier.': 'You are no longer assigned to this site.',
  'Transferul nu mai așteaptă primirea.': 'The transfer is no longer waiting to be received.',
  'Pe un rând a venit mai mult decât a rămas. Bifează „A venit mai mult” la rândul acela.':
    'On one line more came than was left. Tick “More came” on that line.',
  'Altcineva a primit între timp. Lista s-a actualizat; verifică ce a mai rămas.':
    'Somebody else has received it meanwhile. The list is up to date; check what is left.',
  'Primirea nu a fost confirmată. Încearcă din nou; nu se numără de două ori.':
    'The receipt was not confirmed. Try again; it is not counted twice.',

  'În lucru': 'In progress',
  Livrate: 'Delivered',
  Închise: 'Closed',
  'Intră din nou în cont': 'Sign in again',
  'Contul trebuie verificat': 'Your account has to be checked',
  'Roagă responsabilul să verifice legătura dintre contul tău și profilul de muncitor.':
    'Ask your supervisor to check the link between your account and your worker profile.',
  'Accesul la aceste cereri nu este disponibil': 'These requests are not accessible',
  'Roagă responsabilul să verifice locațiile la care ai acces.':
    'Ask your supervisor to check which locations you have access to.',
  'Lista nu poate fi încărcată complet': 'The list cannot be loaded completely',
  'Ai multe locații atribuite. Cere responsabilului să verifice lista; nu afișăm un istoric incomplet drept complet.':
    'You have many assigned locations. Ask your supervisor to check the list; we do not show an incomplete history as complete.',
  'Nu putem încărca cererile acum': 'We cannot load the requests now',
  'Încearcă din nou. Cererile salvate pe telefon rămân aici.': 'Try again. Requests saved on the phone stay here.',
  'Intră în cont': 'Sign in',
  'Fără internet. Cererile și livrările apar când revine conexiunea.':
    'No internet. Requests and deliveries appear when the connection returns.',
  'Fără internet. Istoricul afișat nu este actualizat; confirmarea primirii așteaptă conexiunea.':
    'No internet. The history shown is not up to date; confirming a receipt waits for the connection.',
  'Îți căutăm cererile…': 'Looking for your requests…',
  'Istoricul așteaptă conexiunea': 'The history waits for the connection',
  'Vezi articolele': 'Show items',
  'Ascunde articolele': 'Hide items',
  'Vezi articolele cererii {{number}}': 'Show the items of request {{number}}',
  'Ascunde articolele cererii {{number}}': 'Hide the items of request {{number}}',
  'Nicio cerere accesibilă': 'No accessible request',
  'Cererile tale pentru locațiile la care ai acces vor apărea aici. Poți începe cu Cerere nouă.':
    'Your requests for the locations you have access to will appear here. You can begin with New request.',
  'Mai există cereri în istoric.': 'There are more requests in the history.',
  'Nu sunt cereri în această parte a istoricului. Poți continua căutarea.':
    'There are no requests in this part of the history. You can go on searching.',
  'Mai multe cereri': 'More requests',
  'Articolele se încarcă atunci când revine internetul.': 'The items are loaded when the internet is back.',
  'Se încarcă articolele…': 'Loading the items…',
  'Cererea are peste 100 de articole. Cere responsabilului să o împartă înainte să confirmi primirea.':
    'The request has more than 100 items. Ask your supervisor to split it before you confirm the receipt.',
  'Cererea nu are articole. Roagă responsabilul să o verifice.':
    'The request has no items. Ask your supervisor to check it.',
  'Confirmă ce ai primit': 'Confirm what you received',
  'Confirmă primirea materialelor': 'Confirm the receipt of the materials',

  'De aprobat': 'To approve',
  'De aprobat · {{count}}': 'To approve · {{count}}',
  'și încă {{count}}': 'and {{count}} more',
  urgentă: 'urgent',
  'Cererea ta o aprobă altcineva.': 'Somebody else approves your request.',
  'De ce o respingi? (o vede cine a cerut)': 'Why do you reject it? (whoever asked sees it)',
  'Motivul respingerii': 'Reason for the rejection',
  Respinge: 'Reject',
  Aprobă: 'Approve',
  'Aprobată. {{name}} vede pe telefon că cererea merge mai departe.':
    'Approved. {{name}} sees on the phone that the request goes ahead.',
  'Respinsă. {{name}} vede motivul pe telefon.': 'Rejected. {{name}} sees the reason on the phone.',
  'Cererea s-a schimbat între timp. Am citit lista din nou.':
    'The request has changed meanwhile. We have read the list again.',
  'Nu mai poți aproba cererile acestui șantier de pe telefon.':
    'You can no longer approve this site’s requests on the phone.',
  'Serverul nu a confirmat. Încearcă din nou.': 'The server did not confirm. Try again.',
  'Sunt afișate primele cereri de pe fiecare șantier.': 'The first requests of each site are shown.',

  'Cererile mele': 'My requests',
  'Nu ai cereri încă. „Cerere nouă” le trimite la birou.':
    'You have no requests yet. “New request” sends them to the office.',
  'pentru {{task}}': 'for {{task}}',
  'Mai multe': 'More',
  'Retrage cererea {{number}}': 'Withdraw request {{number}}',
  'Sigur o retrag': 'Yes, withdraw it',
  'Sigur retrag cererea {{number}}': 'Yes, withdraw request {{number}}',
  'Nu s-au putut citi mai multe. Încearcă din nou.': 'No more could be read. Try again.',
  'Nu ai internet. Cererea se retrage doar online.': 'No internet. A request can only be withdrawn online.',
  'Cererea s-a schimbat între timp (poate a fost aprobată). Lista s-a actualizat.':
    'The request has changed meanwhile (it may have been approved). The list is up to date.',
  'Cererea nu a fost retrasă. Încearcă din nou.': 'The request was not withdrawn. Try again.',
  'Trimisă, așteaptă aprobarea': 'Sent, waiting for approval',
  'Respinsă: {{reason}}': 'Rejected: {{reason}}',
  'Retrasă: {{reason}}': 'Withdrawn: {{reason}}',
  Retrasă: 'Withdrawn',
  'A ajuns pe șantier: confirm-o la „De primit”': 'It has reached the site: confirm it under “To receive”',
  'Gata de plecare': 'Ready to leave',
  'Pe drum din {{time}}, de la {{from}}': 'On its way since {{time}}, from {{from}}',
  'Pe drum din {{time}}': 'On its way since {{time}}',
  'Comandat la {{supplier}}, {{day}}': 'Ordered from {{supplier}}, {{day}}',
  'Comandat la {{supplier}}': 'Ordered from {{supplier}}',
  'Aprobată, se pregătește': 'Approved, being prepared',
  'ieri, {{time}}': 'yesterday, {{time}}',
  azi: 'today',
  mâine: 'tomorrow',

  'Ce am folosit': 'What I used',
  'Vezi ultimele declarații; cele vechi sunt la birou.':
    'You see the latest declarations; the old ones are at the office.',
  'Scăzut din stoc': 'Taken out of the stock',
  'Așteaptă stoc': 'Waits for stock',
  'Se scade singur când intră materialul pe șantier. Biroul vede declarația.':
    'It is taken out by itself when the material reaches the site. The office sees the declaration.',
  'Pus deoparte: {{reason}}': 'Set aside: {{reason}}',
  'Pus deoparte de birou': 'Set aside by the office',

  'Materiale pentru lucrare': 'Materials for the task',
  'Nimic cerut sau folosit încă pentru lucrarea asta.': 'Nothing requested or used for this task yet.',
  'Am folosit {{amount}} {{material}}': 'I used {{amount}} {{material}}',
};
