/**
 * Maps the Romanian wording around test scenarios to English: the confirmation shown when a link
 * asks for a test, its two answers, and short scenario titles. The Romanian text itself is the
 * key, so rewording it changes the key. The {{name}} placeholder must stay spelled alike on both
 * sides.
 */
export const qaScenarioTexts = {
  'Rulezi testul „{{name}}”?': 'Run the test “{{name}}”?',
  'Un link cere acest test. Îți poate schimba pontajul, acordul sau șantierele de pe telefon. Continuă doar dacă știi ce test este și de ce îl rulezi.':
    'A link asks for this test. It can change your attendance, your consent or the sites on this phone. Go on only if you know which test it is and why you run it.',
  'Nu rula': 'Do not run',
  Rulează: 'Run',
  'Check-in manual': 'Manual check-in',
  'Check-out manual': 'Manual check-out',
  'Conflict cu serverul': 'Conflict with the server',
  'Pontaj preluat de la server': 'Attendance taken over from the server',
  'Pontajul altui muncitor': 'Another worker’s attendance',
  'Repararea pontajului': 'Repair of attendance',
  'Prea multe șantiere': 'Too many sites',
  'Stare pentru suport': 'State for support',
  'Protecția la migrare': 'Migration guard',
  'Export de date tehnice': 'Export of technical data',
};
