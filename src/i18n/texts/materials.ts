export const materialTexts = {
  Material: 'Material',
  'Am folosit material': 'I used material',
  'Cererea este păstrată; suportul trebuie să verifice identitatea lucrătorului.':
    'The request is kept; support has to verify the worker’s identity.',
  'Cererea este păstrată pe telefon, dar serverul a refuzat-o.':
    'The request is kept on the phone, but the server refused it.',
  'Cererea este păstrată pe telefon și poate fi retrimisă în siguranță.':
    'The request is kept on the phone and can safely be resent.',

  'Ce material?': 'Which material?',
  'Ex: adeziv gresie': 'E.g. tile adhesive',
  'Alege {{name}}': 'Choose {{name}}',
  'Din catalogul firmei.': 'From the company’s catalogue.',
  'Catalogul se caută doar cu internet.': 'The catalogue can only be searched online.',
  'Alege materialul din catalog.': 'Choose the material from the catalogue.',
  'Alege din catalog sau scrie liber; gestionarul îl potrivește.':
    'Choose from the catalogue or type freely; the storekeeper will match it.',

  'Loc de muncă {{name}}': 'Work location {{name}}',
  'Vezi locațiile mele': 'See my locations',
  'Se verifică locațiile repartizate…': 'Checking your assigned locations…',
  'Fără internet. Nu avem încă lista verificată a locațiilor tale. Reconectează telefonul; formularul rămâne aici.':
    'No internet. We do not have the verified list of your locations yet. Reconnect the phone; the form stays here.',
  'Nu ai locații planificate sau în execuție repartizate. Cere responsabilului să verifice repartizarea.':
    'You have no planned or active locations assigned. Ask your supervisor to check the assignment.',
  'Accesul contului trebuie verificat. Intră din nou în cont înainte de a trimite; formularul salvat rămâne pe telefon.':
    'Your account’s access has to be checked. Sign in again before sending; the saved form stays on the phone.',
  'Nu am putut verifica locațiile. Verifică internetul și redeschide Materiale; formularul salvat rămâne pe telefon.':
    'We could not check the locations. Check the internet and reopen Materials; the saved form stays on the phone.',
  'Repartizarea pentru materiale nu este confirmată. Cere responsabilului să verifice accesul la locație.':
    'Your assignment for materials is not confirmed. Ask your supervisor to check your access to the location.',
  'Locații din ultima verificare. Serverul verifică din nou repartizarea când revine internetul.':
    'Locations from the last check. The server checks the assignment again when the internet is back.',
  'Lista locațiilor este parțială. Dacă lipsește locația ta, cere responsabilului să verifice repartizarea.':
    'The list of locations is partial. If yours is missing, ask your supervisor to check the assignment.',
  'Locația salvată nu mai este disponibilă. Alege o locație repartizată înainte de a trimite.':
    'The saved location is no longer available. Choose an assigned location before sending.',

  'Cererea {{number}}': 'Request {{number}}',
  'Se pregătește': 'Being prepared',
  'Gata de ridicare': 'Ready for pickup',
  Anulată: 'Cancelled',
  'În procesare': 'Being processed',
  'Trimisă · așteaptă aprobare': 'Sent · waiting for approval',
  'Aprobată · urmează pregătirea': 'Approved · preparation follows',
  'Se pregătește · gata curând': 'Being prepared · ready soon',
  'Gata de ridicare · ridici de la magazie': 'Ready for pickup · collect it from the store',
  'Livrată pe {{date}}': 'Delivered on {{date}}',
  'Ai confirmat primirea': 'You confirmed the receipt',
  'Respinsă de responsabil': 'Rejected by your supervisor',
  'Trimisă pe {{date}}': 'Sent on {{date}}',
};
