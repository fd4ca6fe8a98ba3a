import { DEMONSTRATION } from '@simulator/backend/demonstration/ids';
import { phone } from '@simulator/testing/phone';
import { finishBegunCheckIn, notingPress } from '@/screens/pontaj/state/photoCheckIn';
import { answerAlerts, dieOncePressIsNoted } from '@/screens/pontaj/state/testing';
import { submitNativeAuthorityCheckIn, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { kioskService } from '@/services/kiosk/kioskService';
import { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';
import { connectServices } from './connectServices';

const { company: companyId, sites, workers } = DEMONSTRATION;
const SITE = { projectId: sites.aviatiei, projectName: 'Bloc Aviatiei' };
const PIN = '1234';

const waitUntil = (at: number) => phone.time.advance(Math.max(0, at - phone.time.now()));

async function signIn(link: string | null): Promise<void> {
  const session = useAuthStore.getState();
  if (link) await session.loginWithToken(link);
  else await session.loadStoredAuth();
}

async function send(): Promise<void> {
  const engine = new OfflineSyncService();
  while ((await engine.materializeAttendanceCoreOutboxToLocal()).pushed > 0);
  const { errors } = await engine.pushOfflineV2Outbox();
  if (errors.length > 0) throw new Error(errors.join(', '));
}

/** The phone in his pocket notices it. */
export async function notice(at: number, link: string | null, what: 'came' | 'left') {
  await waitUntil(at);
  await signIn(link);
  const submit = what === 'came' ? submitNativeAuthorityCheckIn : submitNativeAuthorityCheckOut;
  const answer = await submit({
    ...SITE,
    workerId: workers.ion,
    companyId,
    sessionGeneration: 1,
    reasonCode: 'manual',
  });
  if (!answer.accepted) throw new Error(`The core refused it: ${answer.reason}`);
  await send();
}

/** He types his PIN at the gate. Answers what the kiosk takes it for. */
export async function typePin(at: number, link: string | null) {
  await waitUntil(at);
  await signIn(link);
  await kioskService.initialize();
  if (link) {
    await kioskService.setProject(SITE.projectId, SITE.projectName);
    await kioskService.registerPin(workers.ion, 'Ion', PIN);
  }
  let answer = await kioskService.authenticateWithPin(workers.ion, PIN);
  // It has had him at work overnight: he says that he has come.
  if (answer.question?.asks === 'isNextDay') answer = await kioskService.processCheckInOut(workers.ion, 'Ion', 'pin');
  if (!answer.success) throw new Error(`The kiosk refused him: ${JSON.stringify(answer)}`);
  await send();
  return answer.isCheckOut ? 'left' : 'came';
}

/** He presses on his own phone, and Android ends the application before it knows where he is. */
export async function pressInVain(at: number, link: string) {
  await waitUntil(at);
  await signIn(link);
  await notingPress({}, dieOncePressIsNoted);
}

/** Answers what he is asked about it. */
export async function startAgain(at: number) {
  connectServices();
  await waitUntil(at);
  await signIn(null);
  const asked = answerAlerts('first');
  await finishBegunCheckIn();
  return asked;
}
