import { createStore } from 'zustand/vanilla';
import { keyValue } from '#platform/keyValue';
import type { CompleteSessionOwner } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import type { AutomationSchedule } from './shifts';

const STATE_KEY = '@schedule_timer_state';

export interface ScheduleTimerState extends Partial<CompleteSessionOwner> {
  lastConfiguredAt: number;
  isCheckInTriggered: boolean;
  isCheckOutTriggered: boolean;
  /** By the office's time; 0 before the shift's end. */
  checkOutTriedAt: number;
  /** The shift to which these belong: the Romania day on which it begins, and its key in a dated plan. */
  scheduledDate: string;
  scheduledShiftKey?: string;
  /** The end of duty that a scheduled check-out wrote, as opposed to the worker's own. */
  dutyStoppedAt?: number;
  /** Holds until the server's is known again. Null: nothing is planned; none: nothing is known. */
  schedule?: AutomationSchedule | null;
}

/** When his schedule has last ended a worker's duty. */
export const scheduledDutyStop = createStore<{ at?: number }>(() => ({}));

export function createTimerState(owner: CompleteSessionOwner | null): ScheduleTimerState {
  const nothingDone = { isCheckInTriggered: false, isCheckOutTriggered: false, checkOutTriedAt: 0 };
  return { ...owner, ...nothingDone, lastConfiguredAt: 0, scheduledDate: '' };
}

/** Null also for what cannot be read. */
export async function readTimerState(): Promise<ScheduleTimerState | null> {
  const text = await keyValue.getItem(STATE_KEY).catch(() => null);
  const stored: unknown = text && attempt(() => JSON.parse(text));
  if (!isRecord(stored)) return null;
  const state: ScheduleTimerState = { ...createTimerState(null), ...stored };
  scheduledDutyStop.setState({ at: state.dutyStoppedAt });
  return state;
}

export async function writeTimerState(state: ScheduleTimerState): Promise<void> {
  scheduledDutyStop.setState({ at: state.dutyStoppedAt });
  await keyValue.setItem(STATE_KEY, JSON.stringify(state)).catch(() => undefined);
}
