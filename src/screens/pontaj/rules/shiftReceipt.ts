/*
 * Words the receipt of a finished shift: one line with times, hours and site, and a label for how
 * far the record has got.
 */
import { copy } from '@/i18n/copy';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { finiteOrNull } from '@/utils/plainData';
import { formatWorkerTime, type Moment } from '@/utils/workerDate';

export interface ShiftReceipt {
  line: string;
  /** How far the shift has travelled. */
  syncLabel: string;
}

export function deriveShiftReceipt(
  shift: { checkIn: Moment; checkOut: Moment; hoursWorked?: number | null; projectName?: string | null },
  syncState: 'confirmed' | 'pending' | 'local' = 'confirmed',
): ShiftReceipt | null {
  const { checkIn, checkOut, projectName } = shift;
  // Without both ends there is no receipt, and callers must be ready for null.
  if (!checkIn || !checkOut) return null;
  // Unusable hours count as 0, and hours of 0 or less are left out, so the line then holds just
  // the span from check-in to check-out.
  const hours = finiteOrNull(shift.hoursWorked) ?? 0;
  const span = `${formatWorkerTime(checkIn)}–${formatWorkerTime(checkOut)}`;
  const time = hours > 0 ? `${span} · ${formatHoursMinutes(hours)}` : span;
  const labels = {
    confirmed: copy('confirmat pe server ✓'),
    pending: copy('se trimite'),
    local: copy('salvat pe telefon'),
  };
  return {
    line: projectName ? copy('{{time}} la {{site}}', { time, site: projectName }) : time,
    syncLabel: labels[syncState],
  };
}
