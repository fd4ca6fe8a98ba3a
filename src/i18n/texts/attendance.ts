/** What the attendance services say: a screen looks it up when it shows their answer. */
export const attendanceTexts = {
  'GPS-ul nu răspunde acum. Reîncercăm automat.': 'GPS is not responding right now. We are trying again automatically.',
  'Accesul la locație a fost oprit. Activează-l din setări pentru Orvanta — sau pontează manual.':
    'Location access was turned off. Enable it in settings for automatic attendance — or check in manually.',
  'Ești aproape de mai multe locații. Verificăm care e cea bună.':
    'You are near several worksites. We are checking which one is right.',
  'Te-ai delogat. Conectează-te din nou ca să-ți trimitem pontajul.':
    'You have been signed out. Sign in again so that we can send your attendance.',
  'Am găsit o nepotrivire la pontaj. O rezolvăm automat.':
    'We found a mismatch in your attendance. We are resolving it automatically.',
  'Fără internet. Pontajul tău e salvat pe telefon și se trimite singur când revii online.':
    'No internet. Your attendance is saved on your phone and is sent by itself when you are back online.',
  'Conexiunea e lentă acum. Reîncercăm automat.':
    'The connection is slow right now. We are trying again automatically.',
  'Telefonul are o problemă de memorie. Pontajul tău e în siguranță și continuăm.':
    'Your phone has a storage problem. Your attendance is safe and we carry on.',
  'Ceva n-a mers. Reîncercăm automat.': 'Something went wrong. We are trying again automatically.',

  'Materializare în curs': 'Being recorded',
  'Tranziția nativă a fost detectată, dar ledgerul local încă finalizează materializarea durabilă.':
    'The change was detected, but the phone is still recording it durably.',
  'Tranziția nativă a fost detectată, dar materializarea locală a eșuat terminal și necesită intervenție.':
    'The change was detected, but recording it on the phone failed for good and needs attention.',
  'Conflict același proiect': 'Conflict on the same worksite',
  'Serverul vede deja un pontaj activ pe același proiect. Verificați dublura înainte de un nou check-in.':
    'The server already has an open time entry on the same worksite. Check the duplicate before a new check-in.',
  'Conflict extern': 'External conflict',
  'Aplicația păstrează sesiunea locală, dar serverul raportează un alt pontaj activ pentru același worker. Cazul trebuie auditat.':
    'The app keeps the session on the phone, but the server reports another open time entry for the same worker. The case must be reviewed.',
  'Conflict dispozitive': 'Conflict between phones',
  'Workerul are o sesiune activa locala care nu se potriveste cu sesiunea activa vazuta pe server. Cazul ramane degradat pana la reconciliere.':
    'The open session on this phone does not match the one on the server. It stays limited until both agree.',
  'Recuperare incompletă': 'Recovery incomplete',
  'Aplicația nu a putut confirma în siguranță sesiunea locală după pornire. Necesită recuperare înainte de o nouă acțiune.':
    'The app could not safely confirm the session on this phone after starting. It must be recovered before the next action.',
  'Proiecție nativă reparată': 'Phone state repaired',
  'Starea nativă a fost diferită de ledgerul local canonical și a fost realiniată la sesiunea locală.':
    'The state of automatic attendance differed from the record on this phone and now follows it again.',
  'Recuperat din server': 'Recovered from the server',
  'Sesiunea locală a fost reconstruită din server deoarece ledgerul local era gol pentru acest worker.':
    'The session was rebuilt from the server, because this phone held no record for this worker.',
  Sincronizat: 'Synced',
  'Pontajul este activ atât local, cât și pe server.': 'Your time entry is open both on this phone and on the server.',
  Inactiv: 'Inactive',
  'Nu există pontaj activ local sau pe server.': 'There is no open time entry on this phone or on the server.',
  'Activ pe server (recuperare locală)': 'Open on the server (recovering on this phone)',
  'Serverul are pontaj activ; aplicația locală trebuie să refacă sesiunea.':
    'The server has an open time entry; this phone has yet to restore it.',
  'Activ local (offline)': 'Open on this phone (offline)',
  'Pontajul este salvat local și va fi sincronizat când revine internetul.':
    'Your attendance is saved on this phone and will sync when the internet is back.',
  'Activ local (eroare sync)': 'Open on this phone (sync error)',
  'Pontajul rulează local, dar sincronizarea la server are erori și necesită retry.':
    'Your time entry runs on this phone, but syncing it to the server fails and must be tried again.',
  'Activ local (în așteptare sync)': 'Open on this phone (waiting to sync)',
  'Pontajul local este activ și așteaptă confirmarea pe server.':
    'The time entry on this phone is open and waits for the server to confirm it.',
  'Pontajul local este activ; serverul încă nu a confirmat sesiunea.':
    'The time entry on this phone is open; the server has not confirmed it yet.',

  'Senzori limitați': 'Limited sensors',
  'Clasificarea activitatii ruleaza cu senzori partiali, dar pontajul critic continua.':
    'Activities are recognised with fewer sensors, but attendance goes on.',
  'Fallback heartbeat-only': 'Signs of life only',
  'Background limitat': 'Limited background',
  'GPS limitat': 'Limited GPS',
  Normal: 'Normal',

  'Automat complet': 'Fully automatic',
  'Automat programat': 'Automatic by schedule',
  'Semi-automat': 'Semi-automatic',
  Manual: 'Manual',
  'Manual cu GPS': 'Manual with GPS',
  'Cu aprobare șef': 'With supervisor approval',
  'Setari pontaj actualizate': 'Attendance settings updated',
  'Mod: {{mode}}': 'Mode: {{mode}}',
  'De acum te pontezi manual': 'From now on you check in by hand',
  'Data viitoare când ajungi la lucru, apasă tu butonul din Pontaj. Apasă-l și când pleci.':
    'The next time you arrive at work, press the button in Time clock yourself. Press it when you leave, too.',
  'De acum te pontează firma': 'From now on your company clocks you in',
  'Data viitoare când ajungi la lucru, pontează-te la chioșc sau spune-i responsabilului. La fel când pleci.':
    'The next time you arrive at work, check in at the kiosk or tell your supervisor. Do the same when you leave.',
  'Pontaj blocat: oră incorectă': 'Attendance blocked: wrong time',
  'Verifică ora telefonului': 'Check the time on your phone',
  'programul publicat pentru această zi': 'the schedule published for this day',

  'Ai încheiat tura, iar telefonul nu te mai pontează singur. Te întorci la lucru? Apasă „Reiau munca”.':
    'You have finished your shift, and your phone no longer checks you in by itself. Back at work? Press “Resume work”.',
  'Programul tău s-a încheiat, iar telefonul nu te mai pontează. Mai lucrezi?':
    'Your schedule has ended, and your phone no longer checks you in. Still working?',
  'Reiau munca': 'Resume work',
  'Ai reluat munca.': 'You have resumed work.',
  'Telefonul te pontează din nou singur când ești la lucru.':
    'Your phone checks you in by itself again when you are at work.',
  'Ai oprit colectarea locației. Pontajul salvat rămâne păstrat.':
    'You turned off location collection. Saved attendance is kept.',
  'Locația se colectează numai în programul autorizat de firmă.':
    'Location is collected only within the working hours your company authorised.',
  'Nu putem verifica acum programul publicat. Localizarea automată rămâne oprită.':
    'We cannot check the published schedule right now. Automatic location stays off.',
  'Localizare automată în pauză': 'Automatic location paused',
  'Permisiune GPS lipsă': 'GPS permission missing',
  'Permisiunea de locație a fost revocată. Pontajul GPS nu funcționează.':
    'The location permission was revoked. GPS attendance does not work.',
  'Permisiunea de locație în fundal a fost revocată. Pontajul GPS nu funcționează corect.':
    'The background location permission was revoked. GPS attendance does not work properly.',
  'Configurarea nu s-a încărcat': 'The configuration did not load',
  'Nu ai locații pentru Orvanta. Anunță administratorul.':
    'You have no worksites for automatic attendance. Tell your administrator.',
  'Lipsă contract activ': 'No active contract',
  'Pontajul nu poate continua acum din cauza unei reguli interne de program. Contactează administratorul firmei.':
    'Attendance cannot go on now because of a company rule on working hours. Contact your administrator.',
  'Orvanta în afara programului': 'Automatic attendance outside working hours',
  'Check-in-ul automat a fost salvat local în afara intervalului programat și marcat pentru revizuire.':
    'The automatic check-in was saved on your phone outside the scheduled hours and marked for review.',
  'Pontaj blocat de o regulă de conformitate': 'Attendance blocked by a compliance rule',

  'Așteptați 30 secunde înainte de un alt check-in': 'Wait 30 seconds before another check-in',
  'Missing workerId or projectId': 'Missing workerId or projectId',
  'Worker ID lipsă': 'Worker ID missing',
  'Numele proiectului lipsește': 'The worksite name is missing',
  'Stocarea locală este în mod protejat. Reporniți aplicația și verificați spațiul de stocare.':
    'Storage on this phone is in protected mode. Restart the app and check the free space.',
  'Stocarea locală este în mod protejat. Nu pot salva check-out-ul pentru sincronizare.':
    'Storage on this phone is in protected mode. The checkout cannot be saved for syncing.',
  'Check-in în curs de procesare': 'Check-in in progress',
  'Checkout în curs...': 'Checkout in progress...',
  'Tura a rămas deschisă prea mult. Firma completează ora la care ai plecat. Te poți ponta din nou.':
    'The shift stayed open for too long. Your company will enter when you left. You can check in again.',
  'Ora telefonului a fost schimbată în timpul turei. Firma completează orele turei. Te poți ponta din nou.':
    'The time on this phone was changed during the shift. Your company will enter its hours. You can check in again.',
  'Ești deja pontat. Fă check-out mai întâi.': 'You are already checked in. Check out first.',
  'Nu ești pontat': 'You are not checked in',
  'OfflineV2 este activ dar indisponibil local. Reporniți aplicația pentru a reinițializa baza locală.':
    'The attendance record on this phone is not available. Restart the app to open it again.',
  'OfflineV2 este activ dar indisponibil local. Reporniți aplicația pentru a finaliza check-out-ul în siguranță.':
    'The attendance record on this phone is not available. Restart the app to finish the checkout safely.',
  'OfflineV2 este activ dar indisponibil local. Reporniți aplicația și încercați din nou.':
    'The attendance record on this phone is not available. Restart the app and try again.',
  'Nu pot finaliza check-out-ul în siguranță: sesiunea locală nu are mapare OfflineV2. Reporniți aplicația și reîncercați.':
    'The checkout cannot be finished safely: the session has no attendance record on this phone. Restart the app and try again.',
  'Pontajul nu a fost salvat: spațiul de stocare este plin. Eliberează spațiu și încearcă din nou.':
    'Your check-in was not saved: the phone is full. Free up some space and try again.',
  'Pontajul nu a fost salvat în baza locală durabilă. Încearcă din nou.':
    'Your check-in was not saved durably on this phone. Try again.',
  'Pontaj local salvat, dar nu a putut fi pus în coada de sincronizare.':
    'Your check-in is saved on this phone, but could not join the sync queue.',
  'Check-out-ul nu a fost salvat: spațiul de stocare este plin. Eliberează spațiu și încearcă din nou.':
    'Your checkout was not saved: the phone is full. Free up some space and try again.',
  'Check-out-ul nu a fost salvat în baza locală durabilă. Încearcă din nou.':
    'Your checkout was not saved durably on this phone. Try again.',
  'Check-out local neconfirmat: nu s-a putut salva în coada de sincronizare. Încearcă din nou.':
    'Checkout not confirmed: it could not join the sync queue. Try again.',
  'Sesiunea de autentificare nu corespunde pontajului local. Reîncarcă pontajul sau autentifică-te din nou.':
    'You are signed in to another account than the attendance on this phone. Reload attendance or sign in again.',
  'Pontajul nu a fost salvat: firma sesiunii autentificate lipsește.':
    'Your attendance was not saved: the company of your account is missing.',
  'Pontaj de verificat': 'Attendance to check',
  'Am salvat pontajul pe telefon. Echipa noastră îl verifică și îl trimite mai departe.':
    'Your attendance is saved on your phone. Our team checks it and passes it on.',
  'Operațiune în curs, încearcă din nou în câteva secunde': 'Another operation is running, try again in a few seconds',
  'Nu s-a putut actualiza — reîncearcă în câteva secunde': 'Could not update — try again in a few seconds',

  'Tranziție în curs. Reîncearcă în câteva secunde.': 'Changing worksites. Try again in a few seconds.',
  'Ești deja pontat pe acest punct de lucru.': 'You are already checked in at this worksite.',
  'Tranziție eșuată la check-out.': 'The change of worksite failed at checkout.',
  'Tranziție eșuată: ai rămas pontat pe punctul anterior pentru a evita pierderea pontajului.':
    'The change of worksite failed: you are still checked in at the earlier one, so that no attendance is lost.',
  'Tranziție eșuată: check-out făcut, iar revenirea pe punctul anterior a eșuat.':
    'The change of worksite failed: you are checked out, and returning to the earlier one failed.',
} as const;
