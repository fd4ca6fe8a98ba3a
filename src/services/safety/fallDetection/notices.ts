import type { NotificationContent } from '#platform/notifications';
import { alertService } from '@/services/feedback/alertService';
import { getNotifications } from '@/utils/notifications';

const TITLES = { fall_detected: '⚠️ CĂDERE DETECTATĂ', manual_sos: '🆘 SOS ACTIVAT' };
// What may save a life comes first: a locked phone shows only the beginning.
const SAVED =
  'Cere ajutor imediat și sună la 112 dacă există pericol. Incidentul a fost salvat pentru transmitere. Confirmarea de aici oprește doar alarma telefonului; coordonatorul verifică situația în sistem.';
const NOT_SAVED = 'Incidentul nu a putut fi salvat automat. Cere ajutor imediat și sună la 112 dacă există pericol.';
const UNANSWERED =
  'Nu ai răspuns pe telefon. Raportul rămâne activ în fluxul operațional; cere ajutor imediat și sună la 112 dacă există pericol.';

/** Never rejects: the alarm goes on without its notice. Only its type makes a notice loud in the open application. */
async function post(content: NotificationContent): Promise<void> {
  try {
    await getNotifications()?.post({ content: { ...content, sound: true }, trigger: { type: 'now' } });
  } catch (error) {
    console.warn('[AccidentDetection] A notice could not be posted', error);
  }
}

export function postAlert(type: keyof typeof TITLES, isSaved: boolean): Promise<void> {
  return post({ title: TITLES[type], body: isSaved ? SAVED : NOT_SAVED, priority: 'max', data: { type } });
}

/** The same in the application itself. Resolves when somebody has confirmed it. */
export async function showAlert(type: keyof typeof TITLES, isSaved: boolean): Promise<void> {
  await alertService.show({ title: TITLES[type], message: isSaved ? SAVED : NOT_SAVED });
}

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
