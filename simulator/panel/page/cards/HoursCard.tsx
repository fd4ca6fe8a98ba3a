/*
 * Plays the office's part in payroll for one worker: it corrects, judges and withdraws entries,
 * gives leave, and settles records that wait for a decision. The selected day decides which
 * entries are listed and which day the leave and the payroll switch apply to. The waiting records
 * are independent of that day and are filtered by worker only. All buttons come from one helper
 * that passes their work to `act`.
 */
import { useState } from 'react';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { EntryVerdict } from '../../../backend/controls/payroll';
import type { ReviewDecision } from '../../../backend/schema';
import { dayOf, stretch, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Each verdict becomes a button on entries that have ended, in the order written here. The
 * `Record` type requires a label for every `EntryVerdict`.
 */
const VERDICTS: Record<EntryVerdict, string> = {
  approved: 'Approve',
  rejected: 'Reject',
  blocked_review: 'Hold for review',
  locked_paid: 'Mark as paid',
  shadowed_by_canonical: 'Mark as replaced',
};
/**
 * `Partial` allows decisions to be left out. The buttons are built from the keys of this object,
 * so only decisions listed here are offered, and the `!` at the lookup holds for the same reason.
 */
const DECISIONS: Partial<Record<ReviewDecision, string>> = {
  adopt_phone: 'Take the phone’s version',
  keep_official: 'Keep the office’s',
};
const HALF_HOUR = 30 * 60_000;
/**
 * Offsets in days from today, latest first: index 0 gives 7, index 7 gives today, and index 38
 * gives -31.
 */
const DAYS_AROUND = Array.from({ length: 39 }, (_, index) => 7 - index);

/** What the office does with one day of a worker's hours. */
export function HoursCard({ workerId, reading, backendReading, act }: CardProps) {
  const { value: reviews } = useReading(() => backend.listReviews());
  const { value: updating } = useReading(() => backend.listUpdatingPayrollDays({ workerId }));
  // Null means that nobody has chosen a day yet, so the default below keeps following the entries.
  const [chosenDay, chooseDay] = useState<string | null>(null);

  const today = toRomaniaDateKey(reading.now);
  // Withdrawn entries are removed before the default day is derived, so such an entry can neither
  // be listed nor decide which day is shown.
  const entries = backendReading.entries.filter(({ withdrawn }) => !withdrawn);
  // Without a choice, the day of the first remaining entry is shown. The `||` falls back to today
  // when no key results, as with an empty list of entries.
  const dayKey = chosenDay ?? (toRomaniaDateKey(entries[0]?.date) || today);
  const days = DAYS_AROUND.map((offset) => addDaysToKey(today, offset));
  // The key is needed because the buttons are placed in arrays. It is the label, so labels within
  // one row must differ.
  const button = (label: string, work: () => Promise<unknown>) => (
    <button type="button" key={label} onClick={() => act(work)}>
      {label}
    </button>
  );
  // A missing `checkOut` marks an entry that is still running, and it can only be ended or
  // withdrawn. Ending it when last seen sends no time at all and is offered only if `lastSeenAt`
  // is known. Verdicts, the later end and the break need a finished entry; an end at 17:00 becomes
  // 17:30.
  const buttonsOf = ({ _id: entryId, checkOut, lastSeenAt }: (typeof entries)[number]) => [
    ...(checkOut === undefined
      ? [
          button('End it now', () => backend.correctEntry({ entryId, checkOut: reading.now })),
          ...(lastSeenAt ? [button('End it when he was last seen', () => backend.correctEntry({ entryId }))] : []),
        ]
      : [
          ...(Object.keys(VERDICTS) as EntryVerdict[]).map((verdict) =>
            button(VERDICTS[verdict], () => backend.judgeEntry({ entryId, verdict })),
          ),
          button('End 30 min later', () => backend.correctEntry({ entryId, checkOut: checkOut + HALF_HOUR })),
          button('Deduct a break', () => backend.deductBreak({ entryId, minutes: 30 })),
        ]),
    button('Withdraw', () => backend.withdrawEntry({ entryId })),
  ];

  // An entry belongs to the day of its `date` in Romania, not to that of its check-out. Its state
  // shows the payroll status, or the operational state while that status is 'none'.
  return (
    <Card title="Hours">
      <Select
        label="Day"
        onChoose={chooseDay}
        options={Object.fromEntries(days.map((day) => [day, dayOf(Date.parse(day))]))}
        value={dayKey}
      />
      <Switch
        isOn={updating?.includes(dayKey) ?? false}
        label="Payroll is working the day out anew"
        onChange={(isUpdating) => act(() => backend.setPayrollDayUpdating({ workerId, dayKey, isUpdating }))}
      />
      <div className="buttons">{button('Give a day of leave', () => backend.giveLeaveDay({ workerId, dayKey }))}</div>
      <Lines
        title="Entries of the day"
        none="None."
        lines={entries
          .filter(({ date }) => toRomaniaDateKey(date) === dayKey)
          .map((entry) => ({
            key: entry._id,
            title: entry.projectName,
            detail: `${stretch(entry.checkIn, entry.checkOut)}${entry.lastSeenAt ? `, last seen at ${timeOf(entry.lastSeenAt)}` : ''}`,
            state: entry.payrollStatus === 'none' ? entry.operationalState : entry.payrollStatus.replaceAll('_', ' '),
            isGood: entry.payrollStatus === 'approved' || entry.payrollStatus === 'locked_paid',
            buttons: buttonsOf(entry),
          }))}
      />
      <Lines
        title="Waiting for a decision"
        none="Nothing."
        lines={(reviews ?? [])
          .filter((review) => review.workerId === workerId)
          .map(({ _id: receiptId, operation, errorCode, acceptedAt }) => ({
            key: receiptId,
            title: operation.eventType,
            detail: dayOf(acceptedAt),
            state: errorCode ?? 'needs review',
            isGood: false,
            buttons: (Object.keys(DECISIONS) as ReviewDecision[]).map((decision) =>
              button(DECISIONS[decision]!, () => backend.resolveReview({ receiptId, decision })),
            ),
          }))}
      />
    </Card>
  );
}
