import { camera } from '#platform/camera';
import { haptics } from '#platform/haptics';
import { keyValue } from '#platform/keyValue';
import type { TimeTracking } from '@/hooks/useTimeTracking';
import { copy } from '@/i18n/copy';
import { alertService } from '@/services/feedback/alertService';
import { readShifts } from '@/services/hours/knownShifts';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { isRunningShift } from '@/services/sessionAuthority/forgottenVisit';
import { pendingSubmissionsService, sendAtOnce } from '@/services/submissions';
import { type ManualCheckInRecord, manualCheckInService } from '@/services/timeTracking/manualCheckInService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { TimeTrackingView } from '@/services/timeTracking/timeTrackingView';
import type { CompleteSessionOwner } from '@/store/authStore';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isWaitOver, leftOfWait, type OfficeTime, officeTime, phoneTime, startWait, type Wait } from '@/utils/time';
import { byOffice } from '@/utils/time/captureSkew';
import { answerWithin } from '@/utils/timeLimit';
import { DAY_AND_TIME, formatWorkerDate, formatWorkerTime } from '@/utils/workerDate';
import { explainRefusal, NOT_CONFIRMED } from '../rules/refusals';
import { explainMissingPhoto, explainPendingManualResult, tellFailure, tellSuccess } from './alerts';

interface PhotoCheckIn {
  projectId: string;
  projectName: string;
  /** Metres. */
  gpsAccuracy?: number;
}

/** What is noted of each press of the worker until he is recorded, or told why not. */
interface Press {
  at: OfficeTime;
  /** Until then the worker is taken to be where he began it. */
  place: Wait;
}

type BegunCheckIn = PhotoCheckIn & Press;

type CheckIn = TimeTracking['checkIn'];

export const PLACE_LIFE_MS = 300_000;
const NEWS_LIMIT_MS = 3000;
const STILL_PENDING = 'ios_manual_materialization_pending';
export const NOT_RECORDED = 'Nu s-a putut înregistra pontajul';

const keyOf = (owner: CompleteSessionOwner) =>
  `@photo_checkin_begun_v1:${[owner.companyId, owner.workerId].map(encodeURIComponent).join(':')}`;

/** Whose notes this process has written or taken up: it finishes none of its own, and no other one twice. */
const takenUp = new Set<string>();

/**
 * Android may end the application behind the camera, or in a call while the phone looks where he is: the next start goes by
 * what is noted here.
 */
export async function notingPress<Asked extends object, Answer>(
  asked: Asked,
  checkIn: (begun: Asked & Press, noted: Promise<unknown>) => Promise<Answer>,
): Promise<Answer> {
  const owner = captureCompleteSession();
  const begun = { ...asked, at: officeTime.now(), place: startWait(PLACE_LIFE_MS) };
  if (!owner) return checkIn(begun, Promise.resolve());
  const key = keyOf(owner);
  takenUp.add(key);
  const noted = keyValue.setItem(key, JSON.stringify(begun)).catch(() => undefined);
  try {
    return await checkIn(begun, noted);
  } finally {
    // Nobody waits for a phone that is slow to write.
    void noted.then(() => keyValue.removeItem(key)).catch(() => undefined);
  }
}

export async function checkInWithPhoto(workerId: string | null, asked: PhotoCheckIn, checkIn: CheckIn): Promise<void> {
  const answer = await notingPress(asked, async (begun, noted) => {
    await noted;
    return manualCheckInService.performManualCheckIn(
      workerId ?? '',
      asked.projectId,
      (record) => commit(record, begun, checkIn),
      asked.gpsAccuracy,
    );
  });
  if (answer.success) haptics.notification('success');
  else if (answer.error === 'photo_required') await explainMissingPhoto(manualCheckInService.isCameraRefusedForGood);
  else if (answer.error !== STILL_PENDING) tellFailure('Eroare', explainRefusal(answer, NOT_RECORDED));
}

/**
 * For the next process: who took his picture believes that he is checked in. While he is still where he began it he is;
 * later only the office can say when he came, as it can for whoever was ended before the phone had found him.
 */
export async function finishBegunCheckIn(): Promise<void> {
  const session = captureCompleteSession();
  if (!session || takenUp.has(keyOf(session))) return;
  takenUp.add(keyOf(session));
  const noted = await keyValue.getItem(keyOf(session));
  if (!noted) return;
  const begun = attempt(() => JSON.parse(noted) as BegunCheckIn | Press);
  if (begun) {
    await timeTrackingService.initialize();
    const isRecorded =
      ('projectId' in begun && (await recordWithLeftPhoto(session, begun))) ||
      timeTrackingService.isCheckedIn() ||
      (await wasSeenSince(begun.at));
    if (!isRecorded) {
      // The note stays: the next process asks him.
      if (!session.isCurrent()) return;
      await askAbout(session, begun);
    }
  }
  await keyValue.removeItem(keyOf(session));
}

async function recordWithLeftPhoto(session: CompleteSession, begun: BegunCheckIn): Promise<boolean> {
  const [photoUri] = await camera.takeLeftPhotos().catch(() => []);
  const isThere = photoUri !== undefined && !isWaitOver(begun.place) && session.isCurrent();
  if (!isThere || timeTrackingService.isCheckedIn()) return false;
  const { workerId } = session;
  const view = new TimeTrackingView();
  const { projectId, gpsAccuracy } = begun;
  const commitThis = (one: ManualCheckInRecord) => commit(one, begun, view.checkIn);
  const answer = await manualCheckInService.recordWithPhoto(photoUri, workerId, projectId, commitThis, gpsAccuracy);
  if (!answer.success) return answer.error === STILL_PENDING;
  tellSuccess(
    'Pontaj salvat pentru verificare',
    'Pontajul fără GPS a fost salvat local și necesită verificarea responsabilului.',
  );
  return true;
}

/** The core or a kiosk may have seen him meanwhile, and the phone have yet to hear of it. */
async function wasSeenSince(pressedAt: OfficeTime): Promise<boolean> {
  await offlineSyncService
    .materializeAttendanceCoreOutboxToLocal(undefined, { attemptPhase: 'generic_early' })
    .catch(() => undefined);
  await answerWithin(offlineSyncService.pullData(), NEWS_LIMIT_MS);
  const visits = (await readShifts()).visitsWith(pressedAt);
  return visits.some((visit) => {
    const { checkIn, checkOut, clockOffsetMs } = visit;
    return (
      isRunningShift(visit, phoneTime.now()) ||
      byOffice(checkOut ?? checkIn ?? 0, Number(clockOffsetMs ?? 0)) > pressedAt
    );
  });
}

async function askAbout(session: CompleteSession, begun: Press & Partial<PhotoCheckIn>): Promise<void> {
  const { companyId, workerId } = session;
  const { at, projectId, projectName: site } = begun;
  const time = formatWorkerTime(at);
  const answer = await alertService.show({
    title: 'Pontaj neconfirmat',
    message:
      site === undefined
        ? copy(
            'Pontajul tău din {{time}} nu a fost salvat: telefonul a închis aplicația cât timp îți căuta poziția. Dacă lucrezi acum, pontează-te din nou. Responsabilul poate verifica ora la care ai venit.',
            { time: formatWorkerDate(at, DAY_AND_TIME) },
          )
        : copy(
            'Pontajul tău de la {{time}} ({{site}}) nu a fost salvat: telefonul a închis aplicația cât timp făceai poza. Dacă lucrezi acum, pontează-te din nou. Responsabilul poate verifica ora la care ai venit.',
            { time, site },
          ),
    buttons: ['Închide', 'Cere verificare'],
  });
  if (answer !== 1) return;
  const begin = site === undefined ? `Am început tura la ${time}` : `Am început tura cu poză la ${time}, la ${site}`;
  const dispute = {
    type: 'missing_entry' as const,
    date: at,
    claimedCheckIn: at,
    claimedProjectId: projectId,
    message: `${begin}, iar telefonul a închis aplicația înainte să fie salvată.`,
  };
  const item = await pendingSubmissionsService.enqueue('dispute', dispute, { companyId, workerId });
  void sendAtOnce(item);
  tellSuccess(
    'Salvată pe telefon',
    'Cei care îți aprobă pontajul primesc cererea și îți răspund aici, la Contestații.',
  );
}

async function commit(
  record: ManualCheckInRecord,
  { projectName, place }: BegunCheckIn,
  checkIn: CheckIn,
): Promise<string> {
  const options = {
    // He was there when he pressed, and not only when he had taken his picture.
    decisionTimestampMs: phoneTime.now() - (PLACE_LIFE_MS - leftOfWait(place)),
    manualSource: record.source,
    manualOverride: record.manual_override,
    manualPhotoUri: record.manual_photo_uri,
    gpsAccuracyAtCheckin: record.gps_accuracy_at_checkin,
    missingGps: record.missing_gps,
    locationUnavailableReason: record.location_unavailable_reason,
    supervisorReviewRequired: record.supervisor_review_required,
  };
  const result = await checkIn(record.project_id, projectName, options).catch((cause) => {
    throw new Error(NOT_CONFIRMED, { cause });
  });
  if (explainPendingManualResult(result)) throw new Error(STILL_PENDING);
  // The native core names its operation; the entry comes later.
  const id = result.entry?.id ?? result.operationId;
  if (!result.success || !id) throw new Error(explainRefusal(result, NOT_RECORDED));
  return id;
}
