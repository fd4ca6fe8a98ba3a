/**
 * Pairs Romanian wording with English for recording work quantities against an estimate, from
 * choosing an item through saving on the phone to sending, refusal and correction. The Romanian
 * sentence is the key, so a changed accent, quote or full stop makes a different key; the
 * excess-correction message exists both with {{done}} and without it. Placeholders must keep the
 * same names on both sides. Waiting quantities have three Romanian forms, because 1 is singular, 5
 * takes “5 cantități” and 20 takes “20 de cantități”; the last two share one English text. `as
 * const` keeps each text as a readonly literal type.
 */
export const quantityTexts = {
  'Ai poze de la altă cantitate: alege-i articolul, apoi salveaz-o sau scoate pozele.':
    'You have photos of another quantity: choose its item, then save it or remove the photos.',
  'Ai început altă cantitate: salveaz-o sau apasă „Schimbă”.':
    'You have begun another quantity: save it, or press “Change”.',
  Cantități: 'Quantities',
  'Cantități în deviz': 'Quantities in the estimate',
  'Notează ce s-a lucrat pe șantier': 'Write down what was done on the site',
  'Ai cantități refuzate de birou': 'The office refused some of your quantities',
  '1 cantitate așteaptă să plece': '1 quantity is waiting to be sent',
  '{{count}} cantități așteaptă să plece': '{{count}} quantities are waiting to be sent',
  '{{count}} de cantități așteaptă să plece': '{{count}} quantities are waiting to be sent',

  'Intră în cont pentru a trece cantități.': 'Sign in to record quantities.',
  'Cantitățile din deviz le trece șeful de șantier.': 'Quantities of the estimate are recorded by the site manager.',
  '1 cantitate pe telefon: pleacă singură când ai semnal.':
    '1 quantity on this phone: it sends by itself when you have signal.',
  '{{count}} cantități pe telefon: pleacă singure când ai semnal.':
    '{{count}} quantities on your phone: they are sent by themselves when you have signal.',
  '{{count}} de cantități pe telefon: pleacă singure când ai semnal.':
    '{{count}} quantities on your phone: they are sent by themselves when you have signal.',
  'Trimite acum': 'Send now',
  Șantierul: 'Site',
  'Șantierul {{name}}': 'Site {{name}}',
  'Nu ești trecut pe niciun șantier.': 'You are not assigned to any site.',

  'Se încarcă articolele…': 'Loading the items…',
  'Fără semnal, iar articolele acestui șantier nu sunt încă pe telefon. Deschide ecranul o dată cu semnal.':
    'No signal, and the items of this site are not on your phone yet. Open this screen once with signal.',
  '{{site}} nu are încă un deviz în vigoare. Cantitățile se trec pe articolele lui.':
    '{{site}} has no estimate in force yet. Quantities are recorded on its items.',
  'Fără semnal: articolele de pe {{when}}, din {{deviz}}.': 'No signal: the items as of {{when}}, from {{deviz}}.',
  'Devizul în vigoare: {{deviz}}.': 'Estimate in force: {{deviz}}.',
  'Lista e parțială: caută după cod.': 'The list is incomplete: search by code.',
  'Caută articolul: cod sau cuvânt': 'Find the item: code or word',
  'Caută articolul': 'Find the item',
  'Niciun articol nu se potrivește.': 'No item matches.',
  '{{done}} din {{total}}': '{{done}} of {{total}}',

  Schimbă: 'Change',
  'Alege alt articol': 'Choose another item',
  'Executat {{done}} din {{total}}': 'Done {{done}} of {{total}}',
  'Din care {{quantity}} așteaptă pe telefon.': 'Of which {{quantity}} is waiting on your phone.',
  'Cât ai făcut ({{unit}})': 'How much you did ({{unit}})',
  'Cât scazi ({{unit}})': 'How much you take off ({{unit}})',
  'Cantitatea în {{unit}}': 'Quantity in {{unit}}',
  'de exemplu 12,5': 'for example 12.5',
  'În deviz: {{value}} × {{unit}}': 'In the estimate: {{value}} × {{unit}}',
  'Rotunjit la precizia devizului.': "Rounded to the estimate's precision.",
  'Corecția scade mai mult decât s-a notat pe articol ({{done}}).':
    'The correction takes off more than was recorded on the item ({{done}}).',
  'Trece peste cantitatea din deviz. Se salvează; biroul vede diferența.':
    'This exceeds the quantity in the estimate. It is saved; the office sees the difference.',
  'Corecție: scade din ce s-a notat': 'Correction: take off what was recorded',
  'Scrie o cantitate mai mare ca zero (de exemplu 12,5).': 'Enter a quantity above zero (for example 12.5).',
  'Cantitatea e prea mică pentru unitatea din deviz.': "The quantity is too small for the estimate's unit.",
  'Cantitatea e prea mare.': 'The quantity is too large.',
  'Scrie de ce corectezi, în cel puțin 8 litere. „Corecție” singur nu spune de ce.':
    'Say why you correct it, in at least 8 letters. “Correction” alone does not say why.',
  Ziua: 'Day',
  'Ziua {{day}}': 'Day {{day}}',
  azi: 'today',
  ieri: 'yesterday',
  'De ce corectezi?': 'Why do you correct it?',
  'Notă (dacă e nevoie)': 'Note (if needed)',
  Nota: 'Note',
  'de exemplu: am măsurat din nou axa B': 'for example: measured axis B again',
  'de exemplu: axa B, etajul 2': 'for example: axis B, 2nd floor',

  'Poze ({{count}} din {{max}})': 'Photos ({{count}} of {{max}})',
  'Scoate poza {{number}}': 'Remove photo {{number}}',
  Cameră: 'Camera',
  Galerie: 'Gallery',
  'Alege din galerie': 'Choose from the gallery',
  'Pozele din galerie nu au putut fi luate. Încearcă din nou.':
    'The photos could not be taken from the gallery. Try again.',

  'Salvează cantitatea': 'Save the quantity',
  'Se salvează pe telefon și pleacă singură când ai semnal.':
    'It is saved on your phone and sent by itself when you have signal.',
  'Se salvează pe telefon în locul celei refuzate și pleacă singură când ai semnal.':
    'It is saved on your phone in place of the refused one and sent by itself when you have signal.',
  'Cantitatea nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.':
    'The quantity could not be saved on your phone. Check the free space and try again.',
  'Salvată pe telefon. Pleacă singură când ai semnal.':
    'Saved on your phone. It is sent by itself when you have signal.',
  'Trimisă. O vede și biroul.': 'Sent. The office sees it too.',

  'De pe acest telefon': 'From this phone',
  Trimisă: 'Submitted',
  Refuzată: 'Declined',
  'Pe telefon': 'On the phone',
  '1 poză': '1 photo',
  '{{count}} poze': '{{count}} photos',
  'Nu a plecat încă: se reîncearcă când ai semnal.': 'Not sent yet: tried again when you have signal.',
  'Pleacă singură când ai semnal.': 'Sent by itself when you have signal.',
  'O poză nu mai era pe telefon; cantitatea a plecat fără ea.':
    'A photo was no longer on your phone; the quantity was sent without it.',
  'Corectează ce trebuie și salvează din nou. Cea refuzată pleacă de pe telefon după asta.':
    'Correct what is needed and save again. The refused one then leaves your phone.',
  'Articolul nu mai e în deviz: alege articolul potrivit și salvează din nou.':
    'The item is no longer in the estimate: choose the right item and save again.',
  'O poți corecta după ce apar articolele din deviz.': 'You can correct it once the items of the estimate are shown.',
  'Cea refuzată nu mai e pe telefon. Vezi mai jos dacă ai corectat-o deja, apoi salvează.':
    'The refused one is no longer on your phone. See below whether you have corrected it already, then save.',
  'Cantitățile de pe telefon nu pot fi citite acum. Nu le trece din nou.':
    'The quantities on your phone cannot be read right now. Do not enter them again.',
  'Luna aceasta pe șantier': 'This month on the site',

  'Intră din nou în cont. Cantitățile rămân pe telefon și pleacă după.':
    'Sign in again. The quantities stay on your phone and are sent afterwards.',
  'Fără semnal sau fără răspuns. Mai încercăm.': 'No signal or no answer. We will try again.',
  'Nu poate fi primită încă. Mai încercăm.': 'It cannot be received yet. We keep trying.',
  'Cantitatea a fost refuzată.': 'The quantity was refused.',
  'Biroul a schimbat unitatea articolului. Verifică cantitatea și salveaz-o din nou.':
    'The office has changed the unit of this item. Check the quantity and save it again.',

  // What the backend says.
  'Nu mai ești trecut pe acest șantier.': 'You are no longer assigned to this site.',
  'Șantierul are două devize în vigoare. Biroul le verifică.':
    'The site has two estimates in force. The office is checking them.',
  'Cheia operației nu e bună.': 'The operation key is not valid.',
  'Ziua nu e bună.': 'The day is not valid.',
  'Ziua nu a venit încă. Verifică data telefonului.': "This day has not come yet. Check your phone's date.",
  'Cantitatea nu e bună.': 'The quantity is not valid.',
  'Articolul nu mai e în devizul în vigoare.': 'The item is no longer in the estimate in force.',
  'Corecția are nevoie de un motiv.': 'A correction needs a reason.',
  'Corecția scade mai mult decât s-a notat pe articol.': 'The correction takes off more than was recorded on the item.',
  'Cel mult 5 poze la o înregistrare.': 'At most 5 photos for one entry.',
  'O poză nu a ajuns la birou.': 'A photo did not reach the office.',
} as const;
