/** The copy of a worker's attendance on the server, and the way back from it onto a new phone. */
export const recoveryTexts = {
  'Copie de recuperare': 'Recovery backup',
  'Citesc starea copiei': 'Reading the state of the copy',
  'Actualizare necesară': 'Update needed',
  'Această versiune a aplicației nu poate afișa starea copiei. Verifică actualizarea cu administratorul.':
    'This version of the app cannot show the state of the copy. Ask your administrator about the update.',
  'Copia nu este configurată': 'The copy is not set up',
  'Acest telefon nu are încă o copie configurată. Verifică activarea cu administratorul.':
    'This phone has no copy set up yet. Ask your administrator to switch it on.',
  'Verifică autentificarea': 'Check your sign-in',
  'Nu putem verifica copia pentru contul curent. Reîncearcă; dacă problema rămâne, cere ajutor.':
    'We cannot check the copy for the current account. Try again; if the problem remains, ask for help.',
  'Starea nu poate fi citită': 'The state cannot be read',
  'Nu putem confirma starea acum. Asta nu înseamnă că datele lipsesc. Reîncearcă.':
    'We cannot confirm the state right now. This does not mean that data is missing. Try again.',
  'Verificarea locală nu este disponibilă': 'The check on this phone is unavailable',
  'Copia este afișată separat. Nu putem confirma încă ce date de pe telefon acoperă.':
    'The copy is shown separately. We cannot confirm yet which data on this phone it covers.',
  'Copia are nevoie de atenție': 'The copy needs attention',
  'Mai multe încercări nu au avansat. Verifică internetul și reîncearcă. Dacă problema rămâne, cere ajutor.':
    'Several attempts made no progress. Check your internet and try again. If the problem remains, ask for help.',
  'Copie în așteptare': 'Copy waiting',
  'Mai sunt date de inclus sau de verificat. Pontajele nu sunt șterse din cauza acestei stări.':
    'Some data is still to be included or checked. No attendance is deleted because of this.',
  'Verificare în curs': 'Check in progress',
  'Verificarea nu s-a încheiat. Mai jos vezi ultima confirmare disponibilă.':
    'The check has not finished. The latest available confirmation is below.',
  'Ultima verificare reușită': 'Latest successful check',
  'Verificarea acoperă datele până la momentul de mai jos. Datele mai noi pot fi încă în așteptare.':
    'The check covers data up to the time below. Newer data may still be waiting.',
  'Prima copie în așteptare': 'First copy waiting',
  'Încă nu avem o copie verificată pentru acest telefon.': 'We have no checked copy for this phone yet.',
  'Copie verificată': 'Copy checked',
  'Încă neconfirmată': 'Not confirmed yet',
  'Date locale verificate până la': 'Data on this phone checked up to',
  'Încă neverificate': 'Not checked yet',
  'Reîncearcă verificarea': 'Check again',
  'Cere ajutor': 'Ask for help',
  'Copia nu confirmă trimiterea pontajelor și nu aprobă orele pentru salariu.':
    'The copy does not confirm that attendance was sent, and does not approve hours for pay.',
  'Vezi orele mele': 'See my hours',
  'Am schimbat telefonul': 'I have a new phone',
  'Ce acoperă copia?': 'What does the copy cover?',
  'Această copie este pentru pontaj. Pozele, vocalele și cererile rămase numai pe telefon nu sunt incluse.':
    'This copy is for attendance. Photos, voice notes and requests that are only on the phone are not included.',
  'Pe un telefon nou, recuperarea cere acordul firmei și confirmarea mutării. Datele rămase doar pe telefonul pierdut nu pot fi recuperate.':
    "On a new phone, recovery needs your company's approval and your confirmation of the move. Data that is only on the lost phone cannot be recovered.",
  'Reîncercarea respectă pauzele dintre trimiteri. Nu șterge date și nu confirmă singură o copie nouă.':
    'Checking again respects the pauses between uploads. It deletes nothing and does not confirm a new copy by itself.',

  'Recuperare pe acest telefon': 'Recovery on this phone',
  'Înapoi la copie': 'Back to the copy',
  'Verific cererea': 'Checking the request',
  'Verifică răspunsul': 'Check for an answer',
  'Alege copia de pe telefonul vechi': 'Choose the copy of your old phone',
  'Copia aleasă va fi verificată de administrator. Nu mutăm date la acest pas.':
    'Your administrator will check the copy you choose. We move no data at this step.',
  'Cerere salvată pe telefon': 'Request saved on this phone',
  'Nu avem încă o confirmare de primire. Retrimite aceeași cerere când ai internet.':
    'We have no confirmation yet that it arrived. Send the same request again when you have internet.',
  'Anularea nu este încă confirmată': 'The cancellation is not confirmed yet',
  'Cererea poate fi încă activă. Reîncearcă anularea pentru a primi confirmarea.':
    'The request may still be active. Cancel it again to get the confirmation.',
  'Cererea s-a schimbat între timp': 'The request has changed in the meantime',
  'Anularea nu este confirmată. Dacă vrei în continuare să oprești cererea, confirmă din nou anularea.':
    'The cancellation is not confirmed. If you still want to stop the request, confirm the cancellation again.',
  'Așteaptă aprobarea firmei': "Wait for your company's approval",
  'Cererea a fost primită. Verifică răspunsul când revii.':
    'The request was received. Check for an answer when you come back.',
  'Aprobată, încă nerestaurată': 'Approved, not restored yet',
  'Pregătește copia, apoi confirmă mutarea pe acest telefon.': 'Prepare the copy, then confirm the move to this phone.',
  'Continuă recuperarea': 'Continue the recovery',
  'Mutarea a fost cerută. Verifică rezultatul înainte să începi pontajul pe acest telefon.':
    'The move was requested. Check the result before you start attendance on this phone.',
  'Pontezi fără orele de pe telefonul vechi?': 'Record without the hours from the old phone?',
  'După un pontaj nou, copia nu mai poate fi adăugată aici. Dacă ai ore netrimise, cere firmei să le verifice.':
    'After a new check-in, the copy can no longer be added here. If you have unsent hours, ask your company to check them.',
  'Încheie anularea': 'Finish the cancellation',
  'Cererea este închisă. Mai trebuie să confirmăm reluarea pontajului pe acest telefon.':
    'The request is closed. We still have to confirm that attendance resumes on this phone.',
  'Cerere respinsă': 'Request rejected',
  'Cere lămuriri administratorului înainte să alegi altă copie. Datele nu au fost mutate.':
    'Ask your administrator why before you choose another copy. No data was moved.',
  'Cerere anulată': 'Request cancelled',
  'Anularea a fost confirmată. Datele nu au fost mutate.': 'The cancellation was confirmed. No data was moved.',

  'Recuperare începută la altă firmă': 'Recovery started at another company',
  'Telefonul o așteaptă și nu înregistrează ore până nu o oprești.':
    'This phone is waiting for it and records no hours until you stop it.',
  'Oprește recuperarea': 'Stop the recovery',
  'Oprești recuperarea de la cealaltă firmă?': 'Stop the recovery from the other company?',
  'Copia rămâne la firma aceea. Dacă mai ai acolo ore netrimise, cere-i să le verifice.':
    'The copy stays with that company. If you still have unsent hours there, ask them to check.',
  'Recuperare începută de un coleg': 'Recovery started by a colleague',
  'Telefonul nu înregistrează ore până nu o încheie colegul sau nu o oprești tu.':
    'This phone records no hours until your colleague finishes it or you stop it.',
  'Oprești recuperarea colegului?': "Stop your colleague's recovery?",
  'Întreabă-l mai întâi. Copia lui rămâne la firmă și o poate muta pe alt telefon.':
    'Ask them first. Their copy stays with the company, and they can move it to another phone.',
  'Da, oprește recuperarea': 'Yes, stop the recovery',

  'Copia din': 'Copy from',
  'Verificată la': 'Checked on',
  'Alege copia din': 'Choose the copy from',
  'Ceri acordul pentru această copie?': 'Ask for approval of this copy?',
  'Cererea nu înlocuiește datele de pe acest telefon și nu aprobă ore pentru salariu.':
    'The request does not replace data on this phone and does not approve hours for pay.',
  'Cere acordul firmei': 'Ask my company',
  'Alege altă copie': 'Choose another copy',
  'Nu am găsit copii disponibile': 'No copies found',
  'Nu există o copie eligibilă pe această pagină. Cere ajutor dacă te așteptai să o găsești.':
    'There is no suitable copy on this page. Ask for help if you expected one.',
  'Mai sunt copii de verificat': 'There are more copies to look through',
  'Această pagină nu conține o copie disponibilă. Continuă cu copiile mai vechi.':
    'This page has no available copy. Go on to the older ones.',
  'Copii mai vechi': 'Older copies',
  'Cele mai recente': 'Newest copies',
  'Codul telefonului nou': 'Code of the new phone',
  'Pregătește copia': 'Prepare the copy',
  'Retrimite cererea': 'Send the request again',
  'Reîncearcă anularea': 'Cancel again',
  'Anulează cererea': 'Cancel the request',
  'Anulezi cererea de recuperare?': 'Cancel the recovery request?',
  'Oprești doar această cerere. Nu ștergem pontaje sau copii de recuperare.':
    'This only stops the request. We delete no attendance and no recovery copies.',
  'Da, anulează cererea': 'Yes, cancel the request',
  'Păstrează cererea': 'Keep the request',

  'Mută pontajul aici': 'Move attendance here',
  'Muți pontajul pe acest telefon?': 'Move attendance to this phone?',
  'Telefonul vechi nu va mai putea trimite pontaje. Datele sale nu se șterg. Mutarea nu poate fi anulată din aplicație.':
    'The old phone will no longer be able to send attendance. Its data is not deleted. The move cannot be undone in the app.',
  'Continuă doar pe un telefon fără pontaje locale. Nu înlocuim date deja înregistrate.':
    'Only continue on a phone without attendance of its own. We do not replace data that is already recorded.',
  'Da, mută pontajul aici': 'Yes, move attendance here',
  'Nu acum': 'Not now',
  'Pregătirea copiei': 'Prepare backup',
  'Mutarea pe telefon': 'Move to phone',
  'Activarea pontajului': 'Activate attendance',
  Gata: 'Ready',
  Urmează: 'Next',
  'În curs': 'In progress',
  'De verificat': 'To review',
  'Pregătim copia': 'Preparing the copy',
  'Poți ieși și continua mai târziu. Mutarea nu a început.':
    'You can leave and continue later. The move has not started.',
  'Copia este pregătită': 'The copy is ready',
  'Datele sunt verificate, dar nu sunt încă activate pe acest telefon.':
    'The data is checked, but not active on this phone yet.',
  'Confirmăm mutarea': 'Confirming the move',
  'Nu începe o tură până la confirmarea activării pe acest telefon.':
    'Do not start a shift until this phone confirms that it is active.',
  'Verificăm datele recuperate': 'Checking the recovered data',
  'Activăm pontajul': 'Activating attendance',
  'Pontajul este în pauză pe acest telefon până terminăm verificarea.':
    'Attendance is paused on this phone until we finish checking.',
  'Copia are date de verificat': 'The copy has data to be checked',
  'Cere ajutor firmei. Nu activăm date pe care nu le putem verifica.':
    'Ask your company for help. We do not activate data that we cannot check.',
  'Pontaj recuperat': 'Attendance recovered',
  'Copia este activă pe acest telefon. Orele pentru salariu rămân cele aprobate de firmă.':
    'The copy is active on this phone. The hours for pay remain those approved by your company.',
  'Turele vechi fără ieșire confirmată rămân de verificat în Ore. Nu le repornim.':
    'Old shifts without a confirmed check-out remain to be checked in Hours. We do not restart them.',
  'Pontajul rămâne în pauză pe acest telefon până închei recuperarea sau anularea.':
    'Attendance stays paused on this phone until you finish the recovery or the cancellation.',

  'Pentru cererea de recuperare ai nevoie de o versiune mai nouă. Cere actualizarea administratorului.':
    'You need a newer version to request a recovery. Ask your administrator for the update.',
  'Telefonul are deja pontaje': 'This phone already has attendance',
  'Le păstrăm. Nu putem adăuga această copie peste datele existente. Cere ajutor firmei.':
    'We keep it. This copy cannot be added on top of existing data. Ask your company for help.',
  'Este nevoie de spațiu': 'More free space is needed',
  'Eliberează spațiu din alte aplicații, apoi reîncearcă. Nu șterge datele acestei aplicații.':
    "Free up space in other apps, then try again. Do not delete this app's data.",
  'Recuperare întreruptă': 'Recovery interrupted',
  'Progresul salvat rămâne pe telefon. Verifică starea și continuă când ești pregătit.':
    'Saved progress stays on the phone. Check the state and continue when you are ready.',
  'Recuperarea trebuie verificată': 'The recovery needs to be checked',
  'Nu putem confirma activarea. Nu șterge aplicația; cere ajutor firmei.':
    'We cannot confirm the activation. Do not delete the app; ask your company for help.',
  'Accesul trebuie verificat': 'Your access needs to be checked',
  'Nu putem folosi această copie cu autentificarea curentă. Cere ajutor administratorului.':
    'We cannot use this copy with the current sign-in. Ask your administrator for help.',
  'Datele cererii s-au schimbat': 'The request has changed',
  'Verifică din nou înainte să continui. Nu am confirmat această modificare.':
    'Check again before you continue. We have not confirmed this change.',
  'Există deja o cerere activă': 'There is already an active request',
  'Verifică cererea existentă. Dacă este pe alt telefon, cere ajutor administratorului.':
    'Check the existing request. If it is on another phone, ask your administrator for help.',
  'Cererea de pe telefon trebuie verificată': 'The request on this phone needs to be checked',
  'Nu o suprascriem. Cere ajutor, ca să păstrăm datele existente.':
    'We do not overwrite it. Ask for help, so that we keep the existing data.',
  'Pornește ora automată în setările telefonului, apoi reîncearcă.':
    "Turn on automatic time in your phone's settings, then try again.",
  'Nu avem confirmarea acum': 'We have no confirmation right now',
  'Verifică internetul și reîncearcă. Lipsa răspunsului nu înseamnă că cererea a fost anulată.':
    'Check your internet and try again. No answer does not mean that the request was cancelled.',
};
