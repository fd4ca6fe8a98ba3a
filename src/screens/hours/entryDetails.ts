/*
 * Turns one entry into labelled lines for the detail sheet. The wording of times, breaks and sync
 * comes from the shared hours services; here it is put in order, translated, and rid of lines that
 * have nothing to tell.
 */
import { copy } from '@/i18n/copy';
import { approvalBadge } from '@/services/hours/entryStatus';
import { deriveBreakInfo, describeEntryTransport, describeRecentEntry } from '@/services/hours/entryWording';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import type { ToneName } from '@/theme/ink';
import { finiteOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay, formatWorkerDate } from '@/utils/workerDate';
import { APPROVAL_TONES } from './hoursRows';

export interface DetailLine {
  label: string;
  value: string;
  tone?: ToneName;
}

/**
 * Keys are unknown because the source is looked up unchecked; one that is not listed, such as
 * "app", yields no line.
 */
const SOURCE_LABELS = new Map<unknown, string>([
  ['auto', 'pontat automat'],
  ['geofence', 'pontat automat (zonă)'],
  ['manual', 'pontat manual'],
  ['qr', 'pontat cu QR'],
  ['kiosk', 'pontat la chioșc'],
  ['supervisor', 'pontat de șeful tău'],
]);

function approvalOf(entry: DisplayTimeEntry): Omit<DetailLine, 'label'> {
  // A refusal comes before any badge and carries neither date nor tone.
  if (entry.isRefused) return { value: copy('Respins') };
  const badge = approvalBadge(entry);
  if (!badge) return { value: copy('încă neverificat') };
  // The rejection time counts only when no finite approval time exists. With neither, or with 0,
  // the date is left out.
  const decidedAt = finiteOrNull(entry.approvedAt) ?? finiteOrNull(entry.rejectedAt);
  const date = decidedAt ? ` · ${formatWorkerDate(decidedAt)}` : '';
  return { value: copy(badge.label) + date, tone: APPROVAL_TONES[badge.tone] };
}

/** All that is known of one entry, in the language of the moment. */
export function describeEntryDetails(entry: DisplayTimeEntry): DetailLine[] {
  const { timeLabel, hoursLabel, isInterrupted } = describeRecentEntry(entry);
  const transport = describeEntryTransport(entry);
  const pause = deriveBreakInfo(entry);
  const { hasConflict, _phoneObservation: seen } = entry;
  // The phone's own times are added only in a conflict, beside the official ones.
  const onPhone = hasConflict && seen ? describeRecentEntry(seen) : null;
  const source = SOURCE_LABELS.get(entry.source);
  // This is the order on screen. The sync line has to stay last, as the tests read it with at(-1).
  const lines: (DetailLine | false)[] = [
    { label: copy('Ziua'), value: formatRomaniaDay(toRomaniaDateKey(entry.date)) },
    { label: copy('Interval'), value: timeLabel },
    { label: copy('Durată'), value: hoursLabel },
    !!onPhone && { label: copy('Telefon'), value: `${onPhone.timeLabel} · ${onPhone.hoursLabel}` },
    !!isInterrupted && { label: copy('Urmărire'), value: copy('oprită · plecarea nu este cunoscută') },
    !!pause && { label: copy('Pauză'), value: pause.label },
    !!source && { label: copy('Cum'), value: copy(source) },
    { label: copy('Aprobare'), ...approvalOf(entry) },
    { label: copy('Sincronizare'), value: copy(transport.label), tone: transport.confirmed ? 'green' : undefined },
  ];
  return lines.filter((line) => line !== false);
}
