/**
 * Gives the English wording for texts about contesting recorded hours, from choosing the day to
 * reading the reply, keyed by the exact Romanian text. Lookup goes by that whole string, so letter
 * case and endings count: 'În sistem:' gives 'Recorded:' while 'în sistem:' gives 'in the
 * system:', and a question with '(opțional)' is a separate entry from the one without. Rewording a
 * key cuts it off from callers that still pass the old text. Limits such as 10 to 500 characters
 * or 1 minute to 16 hours are only words here, so a changed limit must be reworded in key and
 * value alike.
 */
export const disputeTexts = {
  'Contestația nu a ajuns la firmă: ceva din ea nu a fost acceptat la trimitere. O găsești la Contestații: corecteaz-o și trimite-o din nou.':
    'The dispute has not reached your company: something in it was not accepted when it was sent. You find it under Disputes: correct it and send it again.',
  'Sesiunea a expirat. Cererile salvate pe telefon nu se pierd.':
    'Your session has expired. Requests saved on your phone are not lost.',
  'Raportează o problemă': 'Report a problem',
  'Alege ziua și spune-ne ce trebuie verificat.': 'Choose the day and tell us what needs checking.',
  'Pentru ce zi?': 'For which day?',
  Azi: 'Today',
  'Altă zi (AAAA-LL-ZZ)': 'Another day (YYYY-MM-DD)',
  'Altă zi de contestat': 'Another day to dispute',
  'Scrie o zi validă în format AAAA-LL-ZZ sau alege una din listă.':
    'Enter a valid day as YYYY-MM-DD, or choose one from the list.',
  'Ore înregistrate:': 'Recorded hours:',
  'Ce nu e corect?': 'What is wrong?',
  'Am lucrat mai mult decât arată sistemul': 'I worked more hours than recorded',
  'Orele înregistrate sunt incorecte': 'The recorded hours are incorrect',
  'Am lucrat dar nu apare nimic': 'I worked, but there is no record',
  'Am lucrat în altă parte': 'I worked somewhere else',
  'Ore extra neînregistrate': 'Extra hours were not recorded',
  'Cei care îți aprobă pontajul primesc cererea și îți răspund aici, la Contestații.':
    'Those who approve your attendance receive the request and reply here, under Disputes.',

  'Detalii contestație': 'Dispute details',
  'Schimbă ziua sau problema': 'Change the day or the problem',
  'Cât ai lucrat în total? (opțional)': 'How long did you work in total? (optional)',
  Ore: 'Hours',
  Minute: 'Minutes',
  'Ore lucrate': 'Hours worked',
  'Minute lucrate': 'Minutes worked',
  'Scrie toate orele zilei, nu doar cele care lipsesc.': 'Enter all hours of the day, not only the missing ones.',
  'Scrie ore întregi și minute între 0 și 59. Durata trebuie să fie între 1 minut și 16 ore.':
    'Enter whole hours and minutes between 0 and 59. The duration must be between 1 minute and 16 hours.',
  'În sistem:': 'Recorded:',
  'La ce locație ai lucrat?': 'At which location did you work?',
  'Nu s-au găsit locații': 'No locations found',
  'La ce oră ai ajuns?': 'What time did you arrive?',
  'La ce oră ai plecat?': 'What time did you leave?',
  'La ce oră ai ajuns? (opțional)': 'What time did you arrive? (optional)',
  'La ce oră ai plecat? (opțional)': 'What time did you leave? (optional)',
  '{{label}} — ore': '{{label}} — hours',
  '{{label}} — minute': '{{label}} — minutes',
  'Descrie problema': 'Describe the problem',
  'Ex.: Am ajuns la 7:00, dar pontajul a pornit la 7:30, din cauza…':
    'E.g. I arrived at 7:00, but was clocked in at 7:30 because...',
  '{{count}}/500 (min. 10 caractere)': '{{count}}/500 (min. 10 characters)',
  'Trimiți o cerere de verificare. Orele nu se modifică automat.':
    'You are asking for a review. Your hours do not change automatically.',
  'Trimite contestația': 'Send dispute',
  'Se trimite…': 'Sending…',
  'Alege locația': 'Choose a location',
  'Te rugăm să alegi locația corectă înainte de a trimite contestația.':
    'Please choose the correct location before submitting your dispute.',
  'Descriere prea scurtă': 'Description too short',
  'Te rugăm să descrii problema în cel puțin 10 caractere pentru a putea înțelege situația.':
    'Please describe the problem in at least 10 characters so we can understand what happened.',
  'Cât ai lucrat în total?': 'How long did you work in total?',
  'Pontajul nu are ora plecării. Doar tu știi câte ore ai lucrat în acea zi.':
    'Your record has no departure time. Only you know how many hours you worked that day.',
  'Scriu orele': 'Enter the hours',
  'Trimite așa': 'Send as it is',
  'Contestația nu a fost salvată': "Your dispute wasn't saved",
  'Verifică spațiul telefonului și încearcă din nou.': "Check your phone's storage and try again.",
  'Închizi fără să trimiți?': 'Close without sending?',
  'Textul introdus nu a fost trimis. Dacă închizi acum, ciorna se șterge.':
    'What you have entered was not sent. If you close now, the draft is deleted.',
  'Continuă editarea': 'Keep editing',
  'Șterge ciorna': 'Delete draft',

  'Contestație trimisă': 'Dispute sent',
  'Salvată pe telefon': 'Saved on your phone',
  'Contestația a ajuns la cei care îți aprobă pontajul. Îi vezi statusul oricând, la Contestații.':
    'Your dispute has reached those who approve your attendance. You can see its status at any time under Disputes.',
  'Contestația este salvată pe telefon, dar nu avem încă confirmarea serverului. Trimiterea se reia automat. Poți urmări starea la Contestații.':
    'Your dispute is saved on your phone, but the server has not confirmed it yet. Sending resumes automatically. You can follow its status under Disputes.',
  'Vezi contestațiile': 'View disputes',
  'Vezi statusul contestației': 'View dispute status',

  Contestații: 'Disputes',
  'Orele tale contează. Cere o verificare și urmărește răspunsul.':
    'Your hours matter. Ask for a review and follow the reply.',
  'Intră în cont pentru a vedea contestațiile.': 'Sign in to see your disputes.',
  '{{count}} cereri vechi fără identitate verificabilă sunt păstrate pentru asistență. Nu le trimitem din alt cont.':
    '{{count}} old requests without a verifiable identity are kept for support. We do not send them from another account.',
  'Coada locală nu poate fi citită. Nu înlocuim cererile salvate; verifică spațiul telefonului.':
    "The local queue cannot be read. We do not replace saved requests; check your phone's storage.",
  'Îți căutăm contestațiile…': 'Looking for your disputes…',
  'Ai un pontaj de corectat?': 'Does a record need correcting?',
  'Nu ai contestații trimise. Alege ziua, spune ce nu este corect, iar responsabilul îți va răspunde aici.':
    'You have not sent any disputes. Choose the day, say what is wrong, and your supervisor will reply here.',
  'Contestațiile nu pot fi verificate acum. Asta nu înseamnă că nu ai niciuna.':
    'Your disputes cannot be checked right now. That does not mean that you have none.',
  'Verifică o zi': 'Check a day',
  'În lucru': 'In progress',
  Rezolvate: 'Resolved',
  'Mai multe contestații': 'More disputes',
  'În analiză': 'Under review',
  Aprobată: 'Approved',
  Respinsă: 'Rejected',
  'Ore raportate de tine:': 'Hours you reported:',
  'în sistem:': 'in the system:',
  Trimisă: 'Submitted',
  'Trimisă pe {{date}}, {{time}}': 'Submitted on {{date}}, {{time}}',
  'responsabilul o verifică': 'your supervisor is reviewing it',
  'Răspuns de {{name}}{{date}}': 'Reply from {{name}}{{date}}',
  'echipa ta': 'your team',
} as const;
