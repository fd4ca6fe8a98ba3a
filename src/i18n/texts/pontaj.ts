/**
 * Supplies the English side of the attendance screen, from GPS state and worksite choice through
 * check-in, blocked automation and check-out. Some short entries fit into the slots of longer
 * ones: "de lucru" in the {{site}} slot of the zone line gives "You are in the work area", and
 * "lucru" gives "You are checked in at work". One distance text carries its own unit, so 40 reads
 * "~40m from", whereas "{{distance}} away" needs the unit inside the value. Keys differing only in
 * final punctuation are separate entries. Keep saved on the phone, sending and server-confirmed
 * distinct, since they tell workers how far an entry has got.
 */
export const pontajTexts = {
  'Hartă: locuri de muncă și pontaj.': 'Map: worksites and attendance.',
  'Tura a început': 'Your shift has started',
  'Ești în zona {{site}}': 'You are in the {{site}} area',
  'de lucru': 'work',
  'La ~{{distance}}m de {{site}}': '~{{distance}}m from {{site}}',
  'zona de lucru': 'the work area',
  'GPS în căutare': 'Searching for GPS',
  'GPS excelent': 'Excellent GPS',
  'GPS bun': 'Good GPS',
  'GPS slab': 'Weak GPS',
  'GPS oprit': 'GPS off',
  'GPS indisponibil': 'GPS unavailable',
  'Localizare în pauză': 'Location paused',
  'Localizare blocată': 'Location blocked',
  'Poziție veche': 'Position out of date',
  'Pontajul salvat și istoricul rămân disponibile': 'Saved attendance and history remain available',
  'Pornește locația din setări': 'Turn on location in settings',
  'Verifică permisiunile de locație': 'Check location permissions',
  'Așteptăm o poziție recentă': 'Waiting for a recent position',
  lucru: 'work',
  'Ești pontat la {{site}}': 'You are checked in at {{site}}',
  'Cronometrul merge': 'The timer is running',
  'Plecare neclarificată': 'Departure unresolved',
  'Confirmăm ieșirea': 'Confirming your departure',
  'Se închide în {{seconds}}s dacă rămâi afară': 'Closes in {{seconds}}s if you stay outside',
  'Ai ajuns la {{site}}': 'You have arrived at {{site}}',
  'Verificăm semnalul — gata imediat': 'Checking the signal — almost done',
  'Te pontăm în {{seconds}}s — rămâi în zonă': 'Checking you in in {{seconds}}s — stay in the area',
  'O clipă…': 'One moment…',
  'Verificăm pontajul salvat pe telefon': 'Checking the attendance saved on your phone',
  'Identificăm locul de muncă pentru pontaj': 'Identifying your worksite for attendance',
  'Ești la {{site}}': 'You are at {{site}}',
  'Ești în zona de lucru': 'You are in the work area',
  'Verificăm semnalul pentru pontaj': 'Checking the signal for attendance',
  'Pontajul pornește singur': 'Attendance starts automatically',
  'Cel mai aproape: {{site}}': 'Nearest: {{site}}',
  'Te pontăm când ajungi la lucru': 'We check you in when you arrive at work',
  'Nu ești în zona de lucru': 'You are not in the work area',
  'Pregătim harta de pontaj': 'Preparing the attendance map',
  'Activează locația': 'Turn on location',
  'Ca să vezi zona ta pe hartă și să te pontăm corect': 'To see your area on the map and check you in correctly',
  'Acceptă o dată și te pontăm singuri când ajungi la lucru': 'Accept once and we check you in when you arrive at work',
  Pornește: 'Enable',
  'Firma nu a publicat programul.': 'The company has not published a schedule.',
  'Cere ajutor pentru pontaj': 'Ask for help with attendance',
  'Istoric și verificări': 'History and reviews',
  'cu GPS': 'with GPS',
  'cu aprobare': 'with approval',
  'semi-automat': 'semi-automatic',
  automat: 'automatic',

  'Alege locul de muncă': 'Choose your worksite',
  'Pontajul fără GPS este salvat pentru verificarea responsabilului.':
    'A check-in without GPS is saved for your supervisor to review.',
  'Se caută locațiile apropiate...': 'Looking for nearby worksites...',
  'Ești lângă {{count}} locații — alege unde lucrezi.':
    'You are near {{count}} worksites — choose where you are working.',
  'Ești lângă {{count}} locații': 'You are near {{count}} worksites',
  'Confirmă locația pentru pontaj.': 'Confirm the worksite for attendance.',
  'Confirmă locația': 'Confirm location',
  'GPS-ul nu e destul de precis ca să decidem automat. Alege locația unde ești.':
    'GPS is not precise enough to decide automatically. Choose the worksite you are at.',
  'Nu ești lângă nicio locație. Apropie-te și încearcă din nou.':
    'You are not near any worksite. Move closer and try again.',
  'Nicio locație nu e în raza GPS-ului tău.': 'No worksite is within your GPS range.',
  'În apropiere': 'Nearby',
  'Ești aici': 'You are here',
  'Locuri de muncă disponibile': 'Available worksites',
  'Loc de muncă al firmei': 'Company worksite',
  'Loc de muncă atribuit': 'Assigned worksite',
  'Selectează {{site}}': 'Select {{site}}',
  'la {{distance}}': '{{distance}} away',
  'Se încarcă...': 'Loading...',

  'Stocare locală indisponibilă. Repornește aplicația.': 'Local storage is unavailable. Restart the app.',
  'Pontajul nu se poate deschide acum': 'Attendance cannot be opened right now',
  'Repornește aplicația și încearcă din nou. Nu dezinstala aplicația și nu șterge datele ei: ai putea pierde datele netrimise.':
    'Restart the app and try again. Do not uninstall the app or clear its data: you could lose unsent data.',
  'Repornirea automată nu a reușit. Închide și redeschide aplicația. Dacă problema continuă, contactează responsabilul firmei.':
    'The automatic restart failed. Close and reopen the app. If the problem continues, contact your company supervisor.',
  'Se repornește…': 'Restarting…',
  'Înapoi la Acasă': 'Back to Home',
  'Reîncearcă citirea pontajului de pe telefon': 'Retry reading attendance from the phone',
  'Ceva nu e corect?': 'Something wrong?',
  'Raporteaza o problema cu pontajul': 'Report a problem with attendance',
  'Apasă dublu pentru a deschide formularul de contestatie': 'Double-tap to open the dispute form',
  'Deschide istoricul și verificările de pontaj': 'Open attendance history and reviews',

  'Gata de lucru?': 'Ready to work?',
  'Gata de lucru.': 'Ready to work.',
  'Loc de muncă disponibil: {{site}}': 'Available worksite: {{site}}',
  'Nicio locație activă': 'No active worksite',
  'Recuperăm starea': 'Recovering your status',
  'Recuperăm starea.': 'Recovering your status.',
  'Așteptăm confirmarea din memoria telefonului și motorul nativ înainte să activăm butoanele.':
    'Waiting for confirmation from phone storage and the native engine before enabling the buttons.',
  'Incepe pontajul': 'Start attendance',
  'Apasă dublu pentru a te ponta la intrare': 'Double-tap to check in',
  'Apasă pentru check-in': 'Tap to check in',
  'Pontaj cu aprobare responsabil': 'Attendance requires supervisor approval',
  'Pontajul necesită aprobarea responsabilului.': 'Attendance requires supervisor approval.',
  'Check-in manual (backup automat activ)': 'Manual check-in (automatic backup on)',
  'Check-in manual (fara GPS)': 'Manual check-in (no GPS)',
  'Unde porți telefonul acum?': 'Where are you carrying your phone?',
  'Buzunar pantaloni': 'Trouser pocket',
  Curea: 'Belt',
  'Buzunar tricou': 'Shirt pocket',
  'Buzunar geaca': 'Jacket pocket',
  Mana: 'Hand',
  Alta: 'Other',
  'Buzunarul de pantaloni este suportat complet. Restul plasărilor rulează degradat sau doar în shadow.':
    'The trouser pocket is fully supported. Other positions run with reduced accuracy or in shadow mode only.',
  'La lucru. Timp lucrat: {{time}}.': 'At work. Time worked: {{time}}.',
  'Proiect: {{site}}': 'Project: {{site}}',
  'Timp lucrat: {{time}}': 'Time worked: {{time}}',
  'ȚINE APĂSAT PENTRU STOP': 'PRESS AND HOLD TO STOP',
  'O CLIPĂ…': 'ONE MOMENT…',
  'Acest telefon așteaptă copia de pe telefonul vechi și nu îți poate încheia tura până atunci. Spune-i responsabilului la ce oră pleci.':
    'This phone is waiting for the copy of your old one, and cannot end your shift until then. Tell your supervisor when you leave.',
  '{{time}} la {{site}}': '{{time}} at {{site}}',
  'confirmat pe server ✓': 'confirmed by the server ✓',
  'se trimite': 'sending',
  'salvat pe telefon': 'saved on your phone',

  'Auto-pontajul nu este activ acum.': 'Automatic attendance is not active right now.',
  'Reconfirmă consimțământ': 'Reconfirm consent',
  'Verifică permisiuni': 'Check permissions',
  'Setări baterie': 'Battery settings',
  'Ghid remediere': 'Troubleshooting guide',
  'Setări indisponibile': 'Settings unavailable',
  'Nu am putut deschide setările de optimizare baterie acum.':
    'We could not open the battery optimisation settings right now.',
  'Ghid indisponibil': 'Guide unavailable',
  'Nu am putut deschide ghidul de remediere acum.': 'We could not open the troubleshooting guide right now.',
  'Consimțământul pentru Orvanta este dezactivat pe cont. Reconfirmă din ecranul de consimțământ.':
    'Consent for automatic attendance is off on your account. Reconfirm it on the consent screen.',
  'Activează locația în fundal și accesul „tot timpul" din setările telefonului.':
    "Turn on background location and ‘always’ access in your phone's settings.",
  'Aplicația era închisă. Deschide-o ca să continue Orvanta.':
    'The app was closed. Open it to continue automatic attendance.',
  'Versiunea aplicației nu acceptă Orvanta. Actualizeaz-o din magazin.':
    'This app version does not support automatic attendance. Update it from the store.',
  'Ca să folosim Orvanta, trebuie să-l accepți. Până atunci, pontează manual.':
    'To use automatic attendance, you need to accept it. Until then, check in manually.',
  'Lipsește accesul la locație. Activează-l din setări pentru Orvanta.':
    'Location access is missing. Turn it on in settings for automatic attendance.',
  'Lipsește accesul la locație „tot timpul". Activează-l din setări pentru Orvanta.':
    '‘Always’ location access is missing. Turn it on in settings for automatic attendance.',
  'Activează locația precisă din setări pentru Orvanta.':
    'Turn on precise location in settings for automatic attendance.',
  'Permisiunile de locație s-au schimbat. Reconfirmă-le ca să meargă Orvanta.':
    'Location permissions have changed. Reconfirm them so that automatic attendance works.',
  'Locația telefonului e oprită. Pornește-o din setări ca să te pontăm automat.':
    "Your phone's location is off. Turn it on in settings so we can check you in automatically.",
  'Telefonul nu are serviciile Google necesare pentru Orvanta. Pontează manual.':
    'Your phone lacks the Google services needed for automatic attendance. Check in manually.',
  'Telefonul blochează aplicația în fundal. Scoate restricțiile de baterie din setări.':
    'Your phone is blocking the app in the background. Remove battery restrictions in settings.',
  'Nu ai locații de lucru configurate. Cere-i administratorului să le adauge.':
    'You have no worksites set up. Ask your administrator to add them.',
  'Orvanta nu e activ acum. Redeschide aplicația sau pontează manual.':
    'Automatic attendance is not active right now. Reopen the app or check in manually.',
  'Orvanta nu rulează în fundal acum. Redeschide aplicația.':
    'Automatic attendance is not running in the background right now. Reopen the app.',
  'Nu mai primim semnal de locație. Redeschide aplicația ca să continue Orvanta.':
    'We no longer receive a location signal. Reopen the app to continue automatic attendance.',
  'Bateria poate opri Orvanta în fundal. Scoate restricțiile de baterie din setări.':
    'Battery saving may stop automatic attendance in the background. Remove battery restrictions in settings.',
  'Orvanta e oprit. Îl poți porni din setări — sau pontează manual.':
    'Automatic attendance is off. You can turn it on in settings — or check in manually.',
  'Orvanta nu e activ acum. Poți ponta manual oricând.':
    'Automatic attendance is not active right now. You can check in manually at any time.',
  'Pe iPhone, activează accesul la locație „tot timpul" pentru Orvanta.':
    'On iPhone, turn on ‘always’ location access for automatic attendance.',
  'Pe iPhone, activează locația precisă pentru Orvanta.':
    'On iPhone, turn on precise location for automatic attendance.',
  'Pe iPhone, activează „Reîmprospătare în fundal" din setări pentru Orvanta.':
    'On iPhone, turn on Background App Refresh in settings for automatic attendance.',
  'După ce repornești telefonul, Orvanta revine după ce îl deblochezi prima dată.':
    'After you restart your phone, automatic attendance resumes once you first unlock it.',
  'Orvanta nu e disponibil pentru echipa ta încă. Pontează manual.':
    'Automatic attendance is not available for your team yet. Check in manually.',
  'Orvanta pe iPhone are nevoie de iOS 17 sau mai nou. Până atunci, pontează manual.':
    'Automatic attendance on iPhone needs iOS 17 or later. Until then, check in manually.',
  'Se încarcă setările. Așteaptă puțin sau pontează manual.':
    'Settings are loading. Wait a moment or check in manually.',
  'Telefonul nu știe încă ora exactă. Pornește internetul sau pontează manual.':
    'Your phone does not know the exact time yet. Turn on the internet or check in manually.',
  'Pe telefonul tău folosim pontajul manual.': 'We use manual attendance on your phone.',
  'Localizarea automată este în pauză. Poți verifica istoricul sau folosi pontajul manual permis de firmă.':
    'Automatic location is paused. You can check your history or use the manual attendance the company allows.',

  'Pontaj blocat': 'Attendance blocked',
  'Acest muncitor poate fi pontat doar din kiosk sau de pe dispozitivul supervizorului':
    'This worker can only be checked in at the kiosk or on the supervisor’s device',
  'Eroare localizare': 'Location error',
  'Nu am putut găsi automat locul de muncă după GPS. Apropie-te de zonă și încearcă din nou.':
    'We could not find your worksite by GPS. Move closer to the area and try again.',
  'Check-in reușit!': 'Check-in successful!',
  'Ai fost pontat la {{time}}': 'You were checked in at {{time}}',
  'Pontaj salvat cu verificare': 'Time entry saved for review',
  'Pontajul a fost înregistrat local și a fost marcat pentru verificare/confirmare manager.':
    'The time entry was recorded locally and marked for a manager to review or confirm.',
  'Pontaj trimis pentru aprobare': 'Time entry sent for approval',
  'Pontajul tău a fost înregistrat și trimis responsabilului pentru aprobare.':
    'Your time entry was recorded and sent to your supervisor for approval.',
  'Eroare pontaj': 'Attendance error',
  'Nu s-a putut înregistra pontajul': 'The time entry could not be recorded',
  'Ești încă în tură în altă parte. Încheie mai întâi tura aceea.':
    'You are still on shift somewhere else. End that shift first.',
  'Telefonul verifică încă acțiunea dinainte. Încearcă din nou peste câteva secunde.':
    'Your phone is still checking your last action. Try again in a few seconds.',
  'Pontajul nu a putut fi finalizat sau starea locală este necunoscută. Verifică lista de pontaje și încearcă reîmprospătarea.':
    'The time entry could not be completed or the local state is unknown. Check your time entries and try refreshing.',
  'Starea trebuie confirmată înainte de resetare. Sună-ne dacă nu se rezolvă: {{phone}}.':
    'The state must be confirmed before reset. Call us if it remains unresolved: {{phone}}.',
  'Dacă crezi că e o eroare, poți reseta starea locală.':
    'If you think this is a mistake, you can reset the local state.',
  'Resetează starea': 'Reset the state',
  'Resetare reușită': 'Reset complete',
  'Poți încerca să te pontezi din nou.': 'You can try to check in again.',
  'Nu am putut reseta starea locală. Încearcă din nou.': 'We could not reset the local state. Try again.',
  'Pontaj manual': 'Manual attendance',
  'Cere verificare': 'Request a review',
  'Firma cere GPS pentru pontaj manual. Cere responsabilului să verifice programul sau să înregistreze pontajul.':
    'The company requires GPS for manual attendance. Ask your supervisor to check the schedule or record the time entry.',
  'Firma cere o fotografie sau o explicație pentru acest pontaj. Cere verificarea responsabilului.':
    'The company requires a photo or an explanation for this time entry. Ask your supervisor to review it.',
  'Nu avem un loc de muncă atribuit disponibil pe telefon. Cere responsabilului verificarea pontajului.':
    'No assigned worksite is available on your phone. Ask your supervisor to review your attendance.',
  'Starea pontajului sau contul s-a schimbat. Verifică istoricul înainte de a continua.':
    'Your attendance status or account has changed. Check your history before continuing.',
  'Pontaj salvat pentru verificare': 'Time entry saved for review',
  'Pontajul fără GPS a fost salvat local și necesită verificarea responsabilului.':
    "The check-in without GPS was saved locally and needs your supervisor's review.",
  'Pontajul tău de la {{time}} ({{site}}) nu a fost salvat: telefonul a închis aplicația cât timp făceai poza. Dacă lucrezi acum, pontează-te din nou. Responsabilul poate verifica ora la care ai venit.':
    'Your check-in at {{time}} ({{site}}) was not saved: the phone closed the app while you were taking the photo. If you are working now, check in again. Your supervisor can verify when you came.',
  'Pontajul tău din {{time}} nu a fost salvat: telefonul a închis aplicația cât timp îți căuta poziția. Dacă lucrezi acum, pontează-te din nou. Responsabilul poate verifica ora la care ai venit.':
    'Your check-in of {{time}} was not saved: the phone closed the app while it was looking for your position. If you are working now, check in again. Your supervisor can verify when you came.',
  'Pontaj neconfirmat': 'Time entry not confirmed',
  'Verifică istoricul înainte de a încerca din nou.': 'Check your history before trying again.',
  'Starea înregistrării nu este confirmată. Verifică istoricul înainte de a încerca din nou.':
    "The entry's status is not confirmed. Check your history before trying again.",
  'GPS necesar': 'GPS required',
  'Nu am putut găsi automat locul de muncă. Activează GPS-ul și încearcă din nou.':
    'We could not find your worksite. Turn on GPS and try again.',
  'Camera nu este permisă': 'The camera is not allowed',
  'Pentru pontajul cu poză, permite camera în setările telefonului.':
    'To check in with a photo, allow the camera in the phone’s settings.',
  'Foto necesara': 'Photo required',
  'Pentru check-in manual este necesara o fotografie.': 'A photo is required for a manual check-in.',
  'Acțiune în așteptare': 'Action pending',
  'Telefonul verifică dacă acțiunea a fost preluată. Pontajul nu este încă confirmat. Verifică istoricul înainte de a încerca din nou.':
    'Your phone is checking whether the action was accepted. The time entry is not confirmed yet. Check your history before trying again.',
  'Telefonul a preluat acțiunea, dar pontajul așteaptă înregistrarea locală. Orele vor apărea după înregistrare.':
    'Your phone accepted the action, but the time entry is waiting to be recorded. Your hours will appear afterwards.',
  'Confirmare Check-out': 'Confirm check-out',
  'Ești sigur că vrei să te pontezi la ieșire?': 'Are you sure you want to check out?',
  Confirmă: 'Confirm',
  'Pontaj schimbat': 'Time entry changed',
  'Sesiunea de pontaj nu mai este aceeași. Reîmprospătează ecranul și verifică starea curentă.':
    'The attendance session is no longer the same. Refresh the screen and check the current status.',
  'Nu s-a putut înregistra ieșirea': 'The check-out could not be recorded',
  'A apărut o eroare la check-out': 'An error occurred during check-out',
} as const;
