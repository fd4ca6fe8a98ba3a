/**
 * Pairs the Romanian text of fall and SOS alarms, site requirements and training and equipment
 * records with its English wording. The Romanian sentence is itself the key, so a changed letter,
 * diacritic or punctuation mark makes a different key. Several messages keep "could not be loaded"
 * or "not set up" apart from "nothing there": a site without an assessment still says that risks
 * may exist, and an edit must keep that difference in both languages. Labels such as 'Expiră:' and
 * '· Rezultat:' carry their own colon or leading dot. {{version}} has the same name on both sides:
 * with 3, 'Evaluarea {{version}}' reads "Assessment 3".
 */
export const safetyTexts = {
  '⚠️ CĂDERE DETECTATĂ': '⚠️ FALL DETECTED',
  '🆘 SOS ACTIVAT': '🆘 SOS SENT',
  'Cere ajutor imediat și sună la 112 dacă există pericol. Incidentul a fost salvat pentru transmitere. Confirmarea de aici oprește doar alarma telefonului; coordonatorul verifică situația în sistem.':
    'Get help at once and call 112 if there is danger. The incident has been saved and will be sent. Confirming it here only stops the alarm of the phone; the coordinator checks what has happened.',
  'Incidentul nu a putut fi salvat automat. Cere ajutor imediat și sună la 112 dacă există pericol.':
    'The incident could not be saved automatically. Get help at once and call 112 if there is danger.',

  'Siguranța mea': 'My safety',
  'Autentifică-te pentru a vedea propriile înregistrări SSM și EIP.':
    'Sign in to see your own safety training and equipment records.',
  'Înregistrările SSM și EIP nu au putut fi încărcate. Nu presupunem că lipsesc.':
    'The safety training and equipment records could not be loaded. That does not mean they are missing.',
  'Istoricul este parțial. Cere responsabilului SSM dosarul complet.':
    'The history is partial. Ask the safety coordinator for the full file.',
  'Cerințele locației': 'Site requirements',
  'Fără legătură cu serverul. Informațiile afișate pot fi vechi.':
    'No connection to the server. The information shown may be out of date.',
  'Se verifică locațiile atribuite…': 'Checking assigned sites…',
  'Nu ai o locație atribuită disponibilă. Cere firmei să verifice atribuirea.':
    'No assigned site is available. Ask your company to check your assignment.',
  'Locațiile atribuite nu au putut fi verificate. Revino după reconectare.':
    'Your assigned sites could not be checked. Come back after reconnecting.',
  'Lista locațiilor este parțială. Cere firmei să verifice locația care lipsește.':
    'The list of sites is partial. Ask your company to check the missing site.',
  'Se încarcă evaluarea locației…': 'Loading the site assessment…',
  'Evaluarea locației apare când revine internetul.': 'The site assessment appears when the internet is back.',
  'Evaluarea locației nu poate fi confirmată. Cere responsabilului SSM să verifice configurația.':
    'The site assessment cannot be confirmed. Ask the safety coordinator to check the setup.',
  'Nu mai ai acces la această locație. Alege o locație atribuită sau contactează firma.':
    'You no longer have access to this site. Choose an assigned site or contact your company.',
  'Firma nu a configurat o evaluare pentru această locație. Asta nu înseamnă că nu există riscuri.':
    'Your company has not set up an assessment for this site. That does not mean there are no risks.',
  'Raportează o problemă aici': 'Report a problem here',
  'Versiune neînregistrată': 'Version not recorded',
  'Evaluarea {{version}}': 'Assessment {{version}}',
  'Cerințele afișate sunt parțiale. Cere responsabilului SSM lista completă.':
    'The requirements shown are partial. Ask the safety coordinator for the full list.',
  'Riscuri declarate': 'Declared hazards',
  'Echipament necesar aici': 'Equipment required here',
  'Certificări necesare aici': 'Certifications required here',
  'Responsabil SSM': 'Safety coordinator',
  'Responsabil neînregistrat': 'No coordinator recorded',
  'Acestea sunt cerințele locației, nu confirmarea că ai primit echipamentul sau instructajul.':
    "These are the site's requirements, not a confirmation that you received the equipment or the training.",
  'Nicio cerință înregistrată în această categorie.': 'No requirements recorded in this category.',
  'Lucru la înălțime': 'Working at height',
  Excavații: 'Excavations',
  'Substanțe chimice': 'Chemicals',
  'Spații confinate': 'Confined spaces',
  'Lucru cu foc': 'Hot work',
  Electrocutare: 'Electrical shock',
  Zgomot: 'Noise',
  Vibrații: 'Vibration',
  Demolări: 'Demolition',
  Azbest: 'Asbestos',
  'Utilaje grele': 'Heavy machinery',
  'Cădere obiecte': 'Falling objects',
  'Alt risc': 'Other hazard',
  'Cască de protecție': 'Safety helmet',
  'Bocanci de protecție S3': 'S3 safety boots',
  'Ham de siguranță': 'Safety harness',
  'Vestă de protecție': 'Protective vest',
  'Instructaj introductiv general': 'General induction',
  'Instructaj la locul de muncă': 'Workplace induction',
  'Instructaj periodic': 'Periodic training',
  'Instructaj suplimentar': 'Additional training',
  'Tip de instructaj neînregistrat': 'Training type not recorded',
  Returnat: 'Returned',
  Necunoscută: 'Unknown',
  Admis: 'Passed',
  Respins: 'Rejected',
  Neînregistrat: 'Not recorded',
  'Fără termen înregistrat': 'No date recorded',
  'Expiră:': 'Expires:',
  'Înregistrat:': 'Recorded:',
  '· Rezultat:': '· Result:',
  'Stare:': 'Status:',
  '· Predat:': '· Issued:',
} as const;
