import { backgroundTasks } from '#platform/backgroundTasks';
import { betweenTransactions } from '@/database/transactionTurns';
import { backgroundSyncEnded, letMediaFollow } from '@/services/attendanceCore/backgroundSyncTask';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { answerWithin } from '@/utils/timeLimit';

/**
 * The phone starts it by this name when a push message arrives while the application is not in front. Where it is closed,
 * Android takes the network away after 20 seconds.
 */
export const ATTENDANCE_WAKE_TASK = 'ATTENDANCE_WAKE_BACKGROUND_TASK';

const OFFICE_COMMAND = 'mobile_command_available';
/** Android lets no background work run for longer. */
const LONGEST_WORK_MS = 600_000;

type MobileAgentWake = (wake: { reason: typeof OFFICE_COMMAND }) => Promise<unknown>;

let wakeMobileAgent: MobileAgentWake | undefined;

/** The agent that carries out the office's commands, handed over at the start of the application. */
export function registerMobileAgentWake(wake: MobileAgentWake): void {
  wakeMobileAgent = wake;
}

export const defaultMobileAgentWake: MobileAgentWake = async (wake) => wakeMobileAgent?.(wake);

/** Lets the native core catch up on attendance, then delivers it. False for any other message. Never rejects. */
export async function handleAttendanceWakeMessage(data: PlainRecord | null | undefined): Promise<boolean> {
  if (data?.type !== 'attendance_wake') return false;
  await attendanceCoreModule.forceRecoveryScan().catch(() => undefined);
  await attendanceCoreModule.refreshProviderRuntime({ reason: 'attendance_wake' }).catch(() => undefined);
  await offlineSyncService.startAndForceSync().catch(() => undefined);
  return true;
}

/** Answers whether the message asked for anything. Never rejects. */
export async function handleRegisteredBackgroundPushMessage(
  data: PlainRecord | null | undefined,
  wakeAgent: MobileAgentWake = defaultMobileAgentWake,
): Promise<boolean> {
  if (data?.type !== OFFICE_COMMAND) return handleAttendanceWakeMessage(data);
  await wakeAgent({ reason: OFFICE_COMMAND }).catch(() => undefined);
  return true;
}

/** Phones wrap a message's own data differently, by what sent it and whether it is shown. */
function readMessageData(payload: unknown): PlainRecord | null {
  const within = (value: unknown, ...path: string[]) =>
    path.reduce<unknown>((inner, name) => (isRecord(inner) ? inner[name] : undefined), value);
  const places = [['data', 'notification', 'data'], ['data', 'data'], ['notification', 'data'], ['data'], []];
  const found = places.map((path) => within(payload, ...path)).find(isRecord);
  if (!found) return null;
  const { dataString } = found;
  const asText: unknown = typeof dataString === 'string' ? attempt(() => JSON.parse(dataString)) : undefined;
  return isRecord(asText) ? asText : found;
}

/** Where a push has started the JavaScript, the phone ends it soon after this task, whatever else is running in it. */
async function handleWithAllElse(payload: unknown): Promise<boolean> {
  const isHandled = await handleRegisteredBackgroundPushMessage(readMessageData(payload));
  await backgroundSyncEnded();
  await letMediaFollow().catch(() => undefined);
  await betweenTransactions(async () => undefined);
  return isHandled;
}

/** To be called while the application loads: the phone looks for the task at once when a message has started it. */
export function registerAttendanceWakeTask(onWake: () => void = () => undefined): Promise<void> {
  return backgroundTasks.registerForPush(ATTENDANCE_WAKE_TASK, async (payload) => {
    onWake();
    return (await answerWithin(handleWithAllElse(payload), LONGEST_WORK_MS)) ?? false;
  });
}
