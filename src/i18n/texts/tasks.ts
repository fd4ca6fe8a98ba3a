/**
 * Words the state of a worker's action on a task in English, keeping what is only saved on the
 * phone apart from what the server has confirmed. Merging the two in a translation would tell the
 * worker that a report had arrived while it was still waiting.
 */
export const taskTexts = {
  'Confirmat de server': 'Confirmed by the server',
  'Acțiune neconfirmată': 'Action not confirmed',
  'Pași salvați pe telefon': 'Steps saved on the phone',
  'Raport salvat pe telefon': 'Report saved on the phone',
  'Acțiune salvată pe telefon': 'Action saved on the phone',
  'Nu se retrimite automat. Contactează responsabilul.': 'It is not sent again automatically. Contact your supervisor.',
  'Actualizăm starea lucrării.': 'Updating the status of the task.',
  'Așteaptă confirmarea serverului.': 'Waiting for the server to confirm.',
  'Nu putem verifica acțiunile salvate.': 'We cannot check the saved actions.',
  'Verificăm acțiunile de pe telefon…': 'Checking the actions on the phone…',
  'Verifică starea': 'Check the status',
} as const;
