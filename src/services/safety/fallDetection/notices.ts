import { alertService } from '@/services/feedback/alertService';
import { postNotice } from '@/services/notifications/post';
import { NOTIFICATION_CHANNELS } from '@/utils/notifications';

const TITLES = { fall_detected: '⚠️ CĂDERE DETECTATĂ', manual_sos: '🆘 SOS ACTIVAT' };
// What may save a life comes first: a locked phone shows only the beginning.
const SAVED =
  'Cere ajutor imediat și sună la 112 dacă există pericol. Incidentul a fost salvat pentru transmitere. Confirmarea de aici oprește doar alarma telefonului; coordonatorul verifică situația în sistem.';
const NOT_SAVED = 'Incidentul nu a putut fi salvat automat. Cere ajutor imediat și sună la 112 dacă există pericol.';
const UNANSWERED =
  'Nu ai răspuns pe telefon. Raportul rămâne activ în fluxul operațional; cere ajutor imediat și sună la 112 dacă există pericol.';

/** There is one alarm at a time: what it has come to takes the place of how it began. */
const ALARM = { identifier: 'safety_alarm', channelId: NOTIFICATION_CHANNELS.safety, sound: true };

export function postAlert(type: keyof typeof TITLES, isSaved: boolean): Promise<void> {
  return postNotice(type, { ...ALARM, title: TITLES[type], body: isSaved ? SAVED : NOT_SAVED, priority: 'max' });
}

/** The same in the application itself. Resolves when somebody has confirmed it. */
export async function showAlert(type: keyof typeof TITLES, isSaved: boolean): Promise<void> {
  await alertService.show({ title: TITLES[type], message: isSaved ? SAVED : NOT_SAVED });
}

export const postEscalation = (isSaved: boolean) =>
  postNotice('alert_escalated', {
    ...ALARM,
    title: '🚨 ALERTĂ ESCALADATĂ',
    body: isSaved ? UNANSWERED : NOT_SAVED,
    priority: 'max',
  });

export const postAcknowledgement = () =>
  postNotice('alert_acknowledged', {
    ...ALARM,
    title: '✅ Confirmat',
    body: 'Alarma telefonului a fost oprită. Confirmarea operațională rămâne în sistem până este verificată.',
  });
