import type { NotificationContent } from '#platform/notifications';
import { getNotifications } from '@/utils/notifications';

const TITLES = { fall_detected: '⚠️ CĂDERE DETECTATĂ', manual_sos: '🆘 SOS ACTIVAT' };
const SAVED =
  'Incidentul a fost salvat pentru transmitere. Confirmarea de aici oprește doar alarma telefonului; coordonatorul verifică situația în sistem.';
const NOT_SAVED = 'Incidentul nu a putut fi salvat automat. Cere ajutor imediat și sună la 112 dacă există pericol.';
const UNANSWERED =
  'Nu ai răspuns pe telefon. Raportul rămâne activ în fluxul operațional; cere ajutor imediat dacă există pericol.';

/** Never rejects: the alarm goes on without its notice. Only its type makes a notice loud in the open application. */
async function post(content: NotificationContent): Promise<void> {
  try {
    await getNotifications()?.post({ content: { ...content, sound: true }, trigger: { type: 'now' } });
  } catch (error) {
    console.warn('[AccidentDetection] A notice could not be posted', error);
  }
}

export const postAlert = (type: keyof typeof TITLES, isSaved: boolean) =>
  post({ title: TITLES[type], body: isSaved ? SAVED : NOT_SAVED, priority: 'max', data: { type } });

export const postEscalation = (isSaved: boolean) =>
  post({
    title: '🚨 ALERTĂ ESCALADATĂ',
    body: isSaved ? UNANSWERED : NOT_SAVED,
    priority: 'max',
    data: { type: 'alert_escalated' },
  });

export const postAcknowledgement = () =>
  post({
    title: '✅ Confirmat',
    body: 'Alarma telefonului a fost oprită. Confirmarea operațională rămâne în sistem până este verificată.',
  });
