/*
 * Times one tick of activity sensing late in a shift against one early in it, to show whether the
 * cost grows with the segments already gathered. Two services are fed with simulated seconds, 0.25
 * and 7.25 hours of them, then take turns while the writes of each round are awaited. Both share a
 * clock, the sensing partner and keyValue.setItem, which are replaced for the measure and put back
 * at its end, so nothing else should use them meanwhile.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AttendancePrivacyPolicy } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { ActivitySegmentService } from '@/services/activity/activitySegmentService';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { findActivitySensing, replaceTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService/partners';
import { onSensorClassification } from '@/services/timeTracking/timeTrackingService/sensorClassification';
import { useAuthStore } from '@/store/authStore';
import { SIGNED_IN } from './application';
import { compare, type Measure } from './compare';

const HOUR_S = 3600;
const SECONDS_AN_ACTIVITY = 120;
const SECONDS_A_FIX = 5;
/** As many as lie between two writes of the segments. */
const TICKS_A_ROUND = 30;

const { companyId, workerId, projectId } = SIGNED_IN;
/**
 * Alternates every two minutes: seconds 0 to 119 are stationary, 120 to 239 walking.
 */
const activityAt = (second: number) => (Math.floor(second / SECONDS_AN_ACTIVITY) % 2 ? 'walking' : 'stationary');

function placeAt(second: number) {
  // A walking worker gets a new point every five seconds, so second 130 uses fix 26. A stationary
  // one stays at fix 0.
  const fix = activityAt(second) === 'walking' ? Math.floor(second / SECONDS_A_FIX) : 0;
  return { lat: 44.4186 + Math.sin(fix / 3) / 4000, lng: 26.1632 + Math.cos(fix / 5) / 4000 };
}

/** Lets the worker be sensed all day, by a clock that the measure moves. Answers that clock and how to undo it all. */
async function permitSensing() {
  const shiftStart = Date.now();
  const time = { second: 0 };
  const now = () => shiftStart + time.second * 1000;
  // Taken out before the replacement: the new retention clock calls the old one, and undo puts
  // both back.
  const { getPrivacyClockNow, getRawRetentionClock } = attendanceCoreModule;
  Object.assign(attendanceCoreModule, {
    getPrivacyClockNow: now,
    getRawRetentionClock: () => ({
      ...getRawRetentionClock(),
      trustedNowUtc: now(),
      timeTrust: 'trusted_server_anchor',
    }),
  });
  // Twelve hours cover the longest simulated time: 7.25 hours plus 66 rounds of 30 seconds,
  // warm-ups included, come to 7.8 hours.
  const endTsUtc = shiftStart + 12 * HOUR_S * 1000;
  const privacyPolicy: AttendancePrivacyPolicy = {
    version: 1,
    purpose: 'attendance_only',
    companyId,
    workerId,
    revision: 'bench',
    issuedAt: shiftStart,
    validUntil: endTsUtc,
    intervals: [{ id: 'shift', projectId, startTsUtc: shiftStart, endTsUtc, source: 'published_schedule' }],
  };
  await pontajModeService.initialize(workerId);
  await pontajModeService.setConfig({ privacyPolicy });
  useAuthStore.setState({ trackingConsentAccepted: true });
  return { time, undo: () => Object.assign(attendanceCoreModule, { getPrivacyClockNow, getRawRetentionClock }) };
}

export async function measureSensingTick(): Promise<Measure[]> {
  const { time, undo } = await permitSensing();
  const sensing = findActivitySensing()!;
  const { setItem } = keyValue;
  const visit = { activeSession: { workerId, projectId, checkInLocation: { latitude: 44.4186, longitude: 26.1632 } } };
  await stateRecoveryService.startSession(workerId, projectId, 'Titan');

  async function shiftAfter(hours: number) {
    const segments = new ActivitySegmentService();
    let second = 0;
    time.second = 0;
    await segments.start(workerId, projectId, 'visit');
    for (; second < hours * HOUR_S; time.second = ++second) {
      segments.onClassification(
        { activity: activityAt(second), confidence: 80, features: {} },
        placeAt(second),
        1,
        1,
        1004,
      );
    }
    await nextTurn();
    if (segments.getClosedSegments().length === 0) throw new Error('Nothing was sensed');
    return {
      segments,
      // Puts this shift's service in place before its turn, as both sides are reached through the
      // one partner.
      prepare: () => replaceTimeTrackingPartners({ activitySensing: { ...sensing, activitySegmentService: segments } }),
      async run() {
        for (let tick = 0; tick < TICKS_A_ROUND; tick += 1) {
          // Each shift counts its own seconds and sets the shared clock to them, since the other's
          // turn has moved it.
          time.second = ++second;
          onSensorClassification(visit as never, {
            ...sensorFusionService.classifySensorData(),
            activity: activityAt(second),
          });
          // A finished write may start another, so the loop ends only after a turn in which none
          // was begun.
          for (await nextTurn(); writes.length > 0; await nextTurn()) await Promise.all(writes.splice(0));
        }
      },
    };
  }

  const writes: Promise<void>[] = [];
  // The hours before are not measured, and the two shifts share one key.
  keyValue.setItem = async () => undefined;
  const [first, eighth] = [await shiftAfter(0.25), await shiftAfter(7.25)];
  // The real write still happens; its promise is kept so that run can wait for it inside the timed
  // part.
  keyValue.setItem = (key, text) => {
    writes.push(setItem(key, text));
    return writes.at(-1)!;
  };
  const { measured, reference } = await compare(eighth, first, 60);
  await Promise.all([first.segments.stop(), eighth.segments.stop(), stateRecoveryService.endSession()]);
  keyValue.setItem = setItem;
  replaceTimeTrackingPartners({ activitySensing: sensing });
  undo();
  // compare gives the time of a round: 60 ms would mean 2 ms a tick.
  const times = { measured: measured / TICKS_A_ROUND, reference: reference / TICKS_A_ROUND };
  const name = 'A tick of activity sensing with its hand-over and writes, in the eighth hour';
  return [{ name, referenceName: 'in the first', ...times, unit: 'ms', goal: 1.5 }];
}
