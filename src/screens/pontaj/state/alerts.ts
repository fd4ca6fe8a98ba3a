/*
 * Shows the attendance screen's messages and questions to the worker in Romanian, and turns his
 * answers into booleans. Plain notices go through tell and are not waited for; questions await
 * alertService.show and compare the index of the pressed button with 1, so the order of each
 * buttons array carries meaning. No attendance state is changed here: the caller acts on the
 * answer.
 */
import { haptics } from '#platform/haptics';
import { phoneSettings } from '#platform/phoneSettings';
import { supportPhone } from '@/config/supportContact';
import { copy } from '@/i18n/copy';
import { SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE } from '@/services/attendanceMode/manualSelfCheckPolicy';
import { alertService } from '@/services/feedback/alertService';
import type { CheckInResult } from '@/services/timeTracking/timeTrackingService/types';
import { hasPontajResetReviewBacklog } from '../rules/trackingReasons';

export function tell(title: string, message: string): void {
  // Not awaited, so the caller goes on while the alert is still up.
  void alertService.show({ title, message });
}

export function tellSuccess(title: string, message: string): void {
  haptics.notification('success');
  tell(title, message);
}

export function tellFailure(title: string, message: string): void {
  haptics.notification('error');
  tell(title, message);
}

export function tellBackAtWork(): void {
  tellSuccess('Ai reluat munca.', 'Telefonul te pontează din nou singur când ești la lucru.');
}

/**
 * A refusal that still can be asked again gets a plain notice. After a lasting one only the
 * phone's settings help, so the second button opens them, and a failure to open them is swallowed.
 */
export async function explainMissingPhoto(isCameraRefusedForGood: boolean): Promise<void> {
  if (!isCameraRefusedForGood) return tell('Foto necesara', 'Pentru check-in manual este necesara o fotografie.');
  const next = await alertService.show({
    title: 'Camera nu este permisă',
    message: 'Pentru pontajul cu poză, permite camera în setările telefonului.',
    buttons: ['Anulează', 'Deschide Setări'],
  });
  if (next === 1) await phoneSettings.openApplicationPage().catch(() => undefined);
}

/** True when the command is not on record yet, or nobody knows whether it is: it must not be shown as done. */
export function explainPendingManualResult({
  localMaterializationState: state,
  fallbackReason,
}: CheckInResult): boolean {
  // Either field can carry the doubt: a fallbackReason such as 'progress_unknown:x' counts even
  // when the state is absent. The comparison with true turns a missing reason into false.
  const isUnknown = state === 'progress_unknown' || fallbackReason?.startsWith('progress_unknown:') === true;
  // Any other state answers false without an alert, and the caller goes on to read the result's
  // success.
  if (!isUnknown && state !== 'pending') return false;
  tell(
    'Acțiune în așteptare',
    isUnknown
      ? 'Telefonul verifică dacă acțiunea a fost preluată. Pontajul nu este încă confirmat. Verifică istoricul înainte de a încerca din nou.'
      : 'Telefonul a preluat acțiunea, dar pontajul așteaptă înregistrarea locală. Orele vor apărea după înregistrare.',
  );
  return true;
}

/**
 * Keyed by the reason of a refused rescue. A reason that is not listed gets the general message in
 * explainManualRescueHold.
 */
const RESCUE_HOLDS: Readonly<Record<string, string>> = {
  manual_disabled: SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE,
  gps_required:
    'Firma cere GPS pentru pontaj manual. Cere responsabilului să verifice programul sau să înregistreze pontajul.',
  evidence_required: 'Firma cere o fotografie sau o explicație pentru acest pontaj. Cere verificarea responsabilului.',
  assignment_unavailable:
    'Nu avem un loc de muncă atribuit disponibil pe telefon. Cere responsabilului verificarea pontajului.',
};

/** True when the worker wants the office to look at it. */
export async function explainManualRescueHold(reason: string, canDispute: boolean): Promise<boolean> {
  const message =
    RESCUE_HOLDS[reason] ?? 'Starea pontajului sau contul s-a schimbat. Verifică istoricul înainte de a continua.';
  // With one button there is no index 1 to press, so a worker who may not dispute gets false.
  const buttons = canDispute ? ['Închide', 'Cere verificare'] : ['Închide'];
  return (await alertService.show({ title: 'Pontaj manual', message, buttons })) === 1;
}

/** True when the worker wants the reset. */
export async function offerReset(error: string): Promise<boolean> {
  const hasBacklog = hasPontajResetReviewBacklog();
  const advice = hasBacklog
    ? copy('Starea trebuie confirmată înainte de resetare. Sună-ne dacă nu se rezolvă: {{phone}}.', {
        phone: supportPhone(),
      })
    : copy('Dacă crezi că e o eroare, poți reseta starea locală.');
  // With a backlog the reset button is left out, so the answer stays false and the caller never
  // reaches its forceReset.
  const buttons = hasBacklog ? ['OK'] : ['OK', 'Resetează starea'];
  const message = `${copy(error)}\n\n${advice}`;
  return (await alertService.show({ title: 'Eroare pontaj', message, buttons, destructive: true })) === 1;
}

export async function confirmCheckOut(): Promise<boolean> {
  const question = { title: 'Confirmare Check-out', message: 'Ești sigur că vrei să te pontezi la ieșire?' };
  // Only 'Confirmă', at index 1, lets the check-out go on.
  return (await alertService.show({ ...question, buttons: ['Anulează', 'Confirmă'] })) === 1;
}
