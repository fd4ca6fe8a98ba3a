/**
 * Supplies English for the Romanian sentences about site machines: lists, due dates, defects,
 * handovers, logged hours and returns. Short entries are worded to fit inside longer ones: 'birou'
 * gives 'the office' with its article, so as {{from}} it reads 'Handover pending: from the office
 * to …', and 'Insurance' as {{kind}} reads 'Insurance overdue since …'. Changing the case or
 * article of such a piece therefore changes whole sentences. The retry texts separate a request
 * with no confirmation yet, which is retried unchanged, from one the server has confirmed, where
 * only saving on the phone remains. Keep that difference, since it tells the user whether anything
 * is sent again.
 */
export const machineTexts = {
  'Pe {{site}}': 'At {{site}}',
  Termene: 'Due dates',
  'Niciun utilaj nu e acum pe șantierele tale.': 'There are no machines on your sites right now.',
  'Sunt afișate primele utilaje de pe fiecare șantier.': 'Showing the first machines of each site.',
  'Lista utilajelor are nevoie de internet. Pornește datele sau Wi-Fi și încearcă din nou.':
    'The machine list needs internet. Turn on mobile data or Wi-Fi and try again.',
  'Utilajele șantierului le vede șeful de șantier.': "The site's machines are shown to the site manager.",
  'Lista utilajelor nu e încă disponibilă. Încearcă din nou mai târziu.':
    'The machine list is not available yet. Try again later.',
  Motivul: 'Reason',
  Trimite: 'Send',
  'Cererea păstrată pe telefon nu s-a putut citi. Nu trimitem altă operație până la recuperarea ei.':
    'The request kept on the phone could not be read. We will send nothing else until it is recovered.',
  'Reîncearcă citirea cererii': 'Retry reading the request',
  'Cerere în așteptarea confirmării. Datele originale sunt păstrate; reîncercarea folosește aceeași cerere.':
    'Request awaiting confirmation. The original details are kept; a retry uses the same request.',
  'Cererea este confirmată de server. Finalizăm doar salvarea pe telefon.':
    'The server has confirmed the request. Only saving it on the phone remains.',
  'Finalizează pe telefon': 'Finish on the phone',
  Utilaj: 'Machine',
  'Defect raportat': 'Defect reported',
  'Fără internet. Utilajele șantierului se citesc și se schimbă doar cu internet.':
    'No internet. Site machines can only be viewed and changed online.',
  'Utilajul nu mai e pe un șantier pe care îl conduci.': 'The machine is no longer on a site that you manage.',
  'Utilajul nu s-a putut citi.': 'The machine could not be loaded.',
  'Nu mai ai acces la acest utilaj de pe telefon.': 'You no longer have access to this machine from the phone.',
  'Nu este ales niciun utilaj. Deschide un utilaj din lista șantierului.':
    "No machine is selected. Open one from the site's list.",
  'Vezi utilajele șantierului': 'View site machines',
  'Verificarea e salvată.': 'The inspection is saved.',
  'Defectul e raportat; biroul îl vede la Utilaje.': 'The defect is reported; the office sees it under Machines.',
  'L-am găsit': 'I found it',
  'Utilajul e găsit; e pe șantier, nepredat cuiva.': 'The machine is found; it is on site, not handed to anyone.',
  'Predă altcuiva': 'Hand over to someone else',
  'Predarea e pornită; o semnează amândoi pe telefon.': 'The handover has started; both sign it on their phones.',
  'De ce îl predai?': 'Why are you handing it over?',
  'Biroul vede că nu mai e nevoie de el aici; îl ia sau îl trimite pe alt șantier.':
    'The office sees that it is no longer needed here, and will collect it or send it to another site.',
  'Ce trebuie știut? (nu e obligatoriu)': 'Anything to know? (optional)',
  'Rămâne pe șantier; biroul nu-l mai ia.': 'It stays on site; the office will not collect it.',
  'Notez orele': 'Log hours',
  'Notez orele de azi': 'Log today’s hours',
  'Orele sunt notate.': 'The hours are logged.',
  'Unde era?': 'Where was it?',
  'Nu mai e nevoie de el aici': 'No longer needed here',
  'Mai e nevoie de el': 'Still needed',
  'Nepredat cuiva': 'Not handed to anyone',
  'La {{name}}': 'With {{name}}',
  'La tine': 'With you',
  'Predare în așteptare: de la {{from}} la {{to}}. O semnează amândoi pe telefon.':
    'Handover pending: from {{from}} to {{to}}. Both sign it on their phones.',
  birou: 'the office',
  '{{name}} a spus pe {{day}} că nu mai e nevoie de el aici. Biroul îl ia sau îl trimite pe alt șantier.':
    '{{name}} said on {{day}} that it is no longer needed here. The office will collect it or send it to another site.',
  'Persoana aleasă nu mai apare în lista șantierului.': "The chosen person is no longer on the site's list.",
  'Lucrarea aleasă în cererea originală': 'The task chosen in the original request',
  'Înregistrat la {{time}}': 'Recorded at {{time}}',
  'Cererea nu a fost trimisă. Reîncearcă salvarea pe telefon; datele introduse rămân aici.':
    'The request was not sent. Try saving it on the phone again; what you entered stays here.',
  'Fără internet. Cererea originală este păstrată; o poți reîncerca când revine conexiunea.':
    'No internet. The original request is kept; you can retry it when the connection returns.',
  'Serverul a confirmat cererea. Mai trebuie finalizată salvarea pe telefon; nu o trimitem din nou.':
    'The server confirmed the request. It still has to be saved on the phone; we will not send it again.',
  'Cererea originală este confirmată. Starea actuală a utilajului se recitește.':
    "The original request is confirmed. The machine's current state is being reloaded.",
  'Scrie ore între 0 și 24 și/sau litri de combustibil.': 'Enter hours between 0 and 24 and/or litres of fuel.',
  Asigurare: 'Insurance',
  'Verificare periodică': 'Periodic inspection',
  Revizie: 'Service',
  '{{kind}} depășit din {{day}}': '{{kind}} overdue since {{day}}',
  '{{kind}} pe {{day}}': '{{kind}} on {{day}}',
  'Pierdut · ultima dată la {{name}}': 'Lost · last with {{name}}',
  'cineva de pe șantier': 'someone on site',
  'Defect · la {{name}}': 'Faulty · with {{name}}',
  'Pe șantier, nepredat cuiva': 'On site, not handed to anyone',
  'Există deja o cerere de retur cu alte detalii. Cererea ta este păstrată pe telefon; verifică detaliile cu biroul.':
    'There is already a return request with other details. Yours is kept on the phone; check the details with the office.',
  'Utilajul este pe alt șantier. Cererea originală este păstrată și nu a fost trimisă acolo.':
    'The machine is on another site. The original request is kept and was not sent there.',
  'Utilajul s-a schimbat. Cererea originală rămâne păstrată; nu am creat o altă operație.':
    'The machine has changed. The original request is kept; no other operation was created.',
  'Nu avem încă confirmarea. Reîncearcă aceeași cerere; datele ei sunt păstrate.':
    'There is no confirmation yet. Retry the same request; its details are kept.',
} as const;
