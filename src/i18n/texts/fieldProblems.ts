/**
 * Holds the English for reporting a problem on site: the form, its locally kept draft, the reasons
 * a report cannot be saved, and the category and severity labels. Dictionaries in index.ts are
 * flat, with later entries replacing earlier ones under the same key, so a bare word has one
 * English meaning across the merged tables: 'Mare' is 'High' as a severity, and would read 'High'
 * for a size too. The message that tells the worker to pick „Nu” quotes the label stored under Nu,
 * so its “No” has to change together with that entry. Draft and report are worded apart because
 * deleting the form leaves recorded reports in place.
 */
export const fieldProblemTexts = {
  'Șantierul din ziua aceea': 'The site of that day',
  'Pentru {{day}}': 'For {{day}}',
  'În locul celei refuzate, pentru {{day}}': 'In place of the refused one, for {{day}}',
  'Schimbă la azi': 'Change to today',
  'Schimbă la șantierul nou': 'Change to the new site',
  'E o înregistrare nouă, de azi': 'This is a new entry, for today',

  'Locația aleasă nu mai este disponibilă. Alege o locație din listă înainte de a trimite.':
    'The chosen location is no longer available. Choose one from the list before sending.',
  'Titlu scurt': 'Short title',
  'Ex: Lipsă protecție la gol': 'E.g. No guard at an opening',
  'Ce s-a întâmplat?': 'What happened?',
  'Descrie suficient pentru ca responsabilul să poată acționa…': 'Describe enough for the supervisor to act…',
  'Ce fel de problemă?': 'What kind of problem?',
  'Oprește lucrul?': 'Does it stop the work?',
  Nu: 'No',
  'Da, nu se poate lucra': 'Yes, work cannot go on',
  'Unde anume? (opțional)': 'Where exactly? (optional)',
  'Ex: etaj 2, baia': 'E.g. floor 2, bathroom',
  'Privește o lucrare? (opțional)': 'Is it about a task? (optional)',
  'Se verifică lucrarea păstrată în raport…': 'Checking the task kept in the report…',
  'Lucrarea păstrată nu este confirmată. Alege o lucrare din listă sau „Nu”; textul raportului rămâne păstrat.':
    'The kept task is not confirmed. Choose a task from the list, or “No”; the text of the report is kept.',
  'Raportul se trimite automat când există internet. Nu trebuie introdus din nou.':
    'The report is sent automatically when there is internet. You do not need to enter it again.',
  'Înapoi la Munca mea': 'Back to My work',
  'Reîncearcă salvarea ciornei': 'Retry saving the draft',
  'O poziție recentă, deja verificată, poate însoți raportul. Poți raporta problema și dacă poziția nu este disponibilă.':
    'A recent position that is already verified may go with the report. You can report the problem even if no position is available.',
  'Salvează problema': 'Save the problem',
  'Păstrează ciorna': 'Keep draft',
  'Se șterge doar formularul de pe acest telefon. Rapoartele deja înregistrate rămân păstrate.':
    'Only the form on this phone is deleted. Reports that are already recorded are kept.',
  'Ștergi ciorna raportului?': 'Delete the draft of the report?',
  'Ciorna nu poate fi citită. Nu o înlocuim automat.': 'The draft cannot be read. We do not replace it automatically.',
  'Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.':
    'The draft is not saved yet. The text stays in the editor; try again.',
  'Se recuperează ciorna…': 'Recovering the draft…',
  'Se salvează ciorna…': 'Saving the draft…',
  'Raportul pregătit se reîncearcă folosind aceleași date.': 'The prepared report is retried with the same data.',
  'Ciornă salvată pe telefon · netrimisă': 'Draft saved on the phone · not sent',
  'Textul netrimis se păstrează pe acest telefon.': 'Unsent text is kept on this phone.',
  'Fără internet. Lista locațiilor nu este încă verificată. Reconectează telefonul; textul introdus rămâne în formular.':
    'No internet. The list of locations is not verified yet. Reconnect the phone; what you typed stays in the form.',
  'Nu există încă un șantier atribuit. Raportul nu poate fi legat în siguranță.':
    'No site is assigned yet. The report cannot be linked safely.',
  'Accesul contului trebuie verificat. Intră din nou în cont înainte de a salva raportul.':
    'Your account’s access has to be checked. Sign in again before saving the report.',
  'Nu am putut verifica locațiile pentru raport. Verifică internetul și redeschide raportul dacă eroarea continuă.':
    'We could not check the locations for the report. Check the internet and reopen the report if the error continues.',
  'Repartizarea pentru raport nu este confirmată. Cere responsabilului să verifice accesul la locație.':
    'Your assignment for the report is not confirmed. Ask your supervisor to check your access to the location.',
  'Problema nu a putut fi salvată pe telefon. Verifică sesiunea și spațiul liber.':
    'The problem could not be saved on the phone. Check your session and the free space.',
  'Raportul este salvat pe telefon. Ciorna nu a putut fi curățată; reîncercarea păstrează aceeași raportare.':
    'The report is saved on the phone. The draft could not be cleared; trying again keeps the same report.',
  SSM: 'Safety (SSM)',
  Calitate: 'Quality',
  Utilaje: 'Equipment',
  Vreme: 'Weather',
  Întârziere: 'Delay',
  Mică: 'Low',
  Medie: 'Medium',
  Mare: 'High',
  Critică: 'Critical',
} as const;
