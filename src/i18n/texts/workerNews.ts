/** The worker's feed of notifications, with its screen. */
export const workerNewsTexts = {
  'Orele de {{day}} au fost aprobate': 'Your hours for {{day}} were approved',
  'Intră la salariu.': 'They go into your pay.',
  'Firma a schimbat orele. Contestă dacă nu e corect.':
    'The company has changed the hours. Dispute them if they are wrong.',
  'Orele de {{day}} au fost respinse': 'Your hours for {{day}} were rejected',
  'Vezi detalii și contestă dacă nu e corect.': 'See the details and dispute them if they are wrong.',

  'Contestația ta a fost acceptată': 'Your dispute was accepted',
  '{{type}} · vezi detalii la Contestații': '{{type}} · see the details in Disputes',
  'Vezi detalii la Contestații.': 'See details in Disputes.',
  'Răspuns la contestația ta': 'An answer to your dispute',
  'Responsabilul a răspuns — vezi detalii la Contestații.':
    'Your supervisor has answered — see the details in Disputes.',
  'Ore lipsă': 'Missing hours',
  'Ore greșite': 'Incorrect hours',
  'Pontaj lipsă': 'Missing attendance',
  'Locație greșită': 'Wrong location',
  'Ore suplimentare': 'Overtime',
  Contestație: 'Dispute',

  'Cererea ta de materiale a fost aprobată': 'Your materials request was approved',
  'Vezi detalii la Materiale.': 'See the details in Materials.',
  'Materialul tău e gata de ridicat': 'Your material is ready to collect',
  '{{name}} · la depozit': '{{name}} · at the warehouse',
  'La depozit.': 'At the warehouse.',
  'Materialul a fost livrat': 'The material was delivered',
  'Răspuns la cererea ta de materiale': 'An answer to your materials request',

  'un loc de muncă': 'a worksite',
  'Ai fost programat la {{where}}': 'You are scheduled at {{where}}',
  'Începe la {{time}}.': 'It starts at {{time}}.',
  'Vezi programul tău.': 'See your schedule.',
  'Programul tău la {{where}} s-a schimbat': 'Your schedule at {{where}} has changed',
  'Acum începe la {{time}}.': 'It now starts at {{time}}.',
  'Vezi noul program.': 'See the new schedule.',

  'Cererea ta de concediu a fost aprobată': 'Your leave request was approved',
  'Concediul tău a fost aprobat': 'Your leave was approved',
  'Vezi detalii la Concedii.': 'See the details in Leave.',
  'Concediul tău nu mai este aprobat': 'Your leave is no longer approved',
  'Firma a schimbat decizia. Vezi motivul la Concedii.': 'The company changed its decision. See the reason in Leave.',
  'Cererea ta de concediu nu a fost aprobată': 'Your leave request was not approved',
  'Concediul nu a fost aprobat': 'Your leave was not approved',
  'Vezi motivul la Concedii.': 'See the reason in Leave.',

  'Lucrare nouă: {{title}}': 'New task: {{title}}',
  'Ai o lucrare nouă': 'You have a new task',
  'Vezi detalii.': 'See the details.',

  '{{hours}} lucrate': '{{hours}} worked',
  '{{hours}} plătibile': '{{hours}} payable',
  'Pontajul lunii {{month}} e gata': 'Your attendance for {{month}} is ready',
  'Pontajul lunii e gata': 'Your attendance for the month is ready',
  'Vezi detalii la Ore.': 'See the details in Hours.',

  'Anunț nou': 'New announcement',
  'Mesaj de la responsabil.': 'A message from your manager.',

  '{{title}} a expirat': '{{title}} has expired',
  'Reînnoiește-l cât mai curând.': 'Renew it as soon as you can.',
  '{{title}} expiră curând': '{{title}} expires soon',
  'Reînnoiește-l din timp.': 'Renew it in good time.',

  Notificări: 'Notifications',
  'Toate citite': 'Mark all read',
  Mesaje: 'Messages',
  'Conversațiile tale, inclusiv fotografii și mesaje vocale.': 'Your conversations, with photos and voice messages.',
  'Deschide mesajele': 'Open messages',
  'Nicio notificare nouă': 'No new notifications',
  'Aici vezi când orele tale sunt aprobate, contestațiile primesc răspuns, materialele sunt gata sau ești programat la un loc de muncă.':
    'Here you see when your hours are approved, your disputes are answered, your materials are ready or you are scheduled somewhere.',
  Nou: 'New',
  'Mai devreme': 'Earlier',
} as const;
