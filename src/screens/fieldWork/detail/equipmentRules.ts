/*
 * Turns the loosely typed payload of a machine and its pending custody event into permissions and
 * wording for the screen. custodyOf derives what the worker may do, while handOverWords puts the
 * note and the button text together for one event. Nothing here keeps state or records anything.
 */
import { copy } from '@/i18n/copy';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

/**
 * Held, with custodyPending true and no event yet, gives mayLog true, mayHandOver false and
 * waitsForOffice true. An event for the 'recipient' turns mayLog off as well.
 */
export function custodyOf({ pendingCustodyEvent, custodyState, custodyPending }: PlainRecord) {
  const event = isRecord(pendingCustodyEvent) ? pendingCustodyEvent : null;
  const isHeld = custodyState === 'held';
  return {
    event,
    mayLog: isHeld && event?.party !== 'recipient',
    mayHandOver: isHeld && !event && custodyPending !== true,
    waitsForOffice: custodyPending === true && !event,
  };
}

function handOverNote({ party, action }: PlainRecord): string {
  if (party === 'recipient') return copy('Utilajul vine la tine. Confirmă când îl ai în mână.');
  return action === 'return'
    ? copy('Ai predat utilajul. Confirmă predarea, ca să ajungă înapoi la firmă.')
    : copy('Ai predat utilajul. Confirmă predarea, ca să treacă la celălalt.');
}

export function handOverWords(event: PlainRecord): { note: string; button: string } {
  const [reason, name] = [trimmedOrNull(event.reason), trimmedOrNull(event.otherPartyName)];
  // A missing reason is null and is filtered out, so the note ends without a stray space.
  const note = [handOverNote(event), reason && copy('Motiv: {{reason}}', { reason })].filter(Boolean).join(' ');
  if (event.party === 'recipient') {
    return {
      note,
      button: name ? copy('Confirm că l-am primit de la {{name}}', { name }) : copy('Confirm că l-am primit'),
    };
  }
  return { note, button: name ? copy('Confirm că l-am predat lui {{name}}', { name }) : copy('Confirmă predarea') };
}
