/*
 * Shows one worker's leave and lets the panel play the office: it sets the yearly balance and
 * decides the requests. The year is worked out first, because the balance is read and written for
 * that year. Both readings come from the backend, and each button hands its backend call to act.
 * The two text fields are local state that the buttons read when they are pressed.
 */
import { useState } from 'react';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { dayOf } from '../format';
import { backend } from '../links';
import { Card, Lines, TextRow } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

export function LeaveCard({ workerId, reading, act }: CardProps) {
  // The first four characters of the Romanian date key are the year, so a key of 2025-01-01 gives
  // 2025. Around New Year the balance follows the day in Romania, not the time zone of the
  // browser.
  const year = Number(toRomaniaDateKey(reading.now).slice(0, 4));
  const requests = useReading(() => backend.listLeave({ workerId })).value ?? [];
  const balance = useReading(() => backend.readLeaveBalance({ workerId, year })).value;
  const [reason, setReason] = useState('');
  // Kept as text so the field can be empty while someone types. The button that sets the balance
  // is enabled only for plain digits, so Number never meets an empty or negative entry.
  const [days, setDays] = useState('21');
  // One call serves three buttons: a number sets the days, null removes the balance, and
  // 'conflict' asks for records that disagree.
  const setBalance = (to: number | 'conflict' | null) =>
    act(() => backend.setLeaveBalance({ workerId, year, days: to }));
  // Whatever stands in the reason field goes along with either status. A pending request gets both
  // buttons, an approved one can still be rejected, and other statuses get none.
  const decision = (absenceId: string, status: 'approved' | 'rejected', label: string) => (
    <button type="button" onClick={() => act(() => backend.decideLeave({ absenceId, status, reason }))}>
      {label}
    </button>
  );
  // Without an available balance the backend's reason takes the place of the numbers. With no
  // balance read yet this is undefined, which keeps the year out of the heading too.
  const left =
    balance?.kind === 'available' ? `${balance.daysRemaining} of ${balance.daysEntitled} days left` : balance?.reason;
  return (
    <Card title="Leave" aside={left && `${year}: ${left}`}>
      <TextRow label="Days of leave in the year" value={days} onChange={setDays} />
      <div className="buttons">
        <button type="button" disabled={!/^\d+$/.test(days)} onClick={() => setBalance(Number(days))}>
          Set the balance
        </button>
        <button type="button" onClick={() => setBalance(null)}>
          Remove the balance
        </button>
        <button type="button" onClick={() => setBalance('conflict')}>
          Let the records disagree
        </button>
      </div>
      <TextRow label="Reason for a rejection" value={reason} onChange={setReason} />
      <Lines
        title="Requests"
        none="The worker has asked for no leave."
        lines={requests.map(({ _id, type, startDate, endDate, days: length, status, notes, rejectionReason }) => ({
          key: _id,
          title: `${dayOf(startDate)} – ${dayOf(endDate)}`,
          detail: [type, `${length} d`, notes, rejectionReason].filter(Boolean).join(' · '),
          state: status,
          isGood: status === 'approved',
          buttons: (status === 'pending' || status === 'approved') && (
            <>
              {status === 'pending' && decision(_id, 'approved', 'Approve')}
              {decision(_id, 'rejected', 'Reject')}
            </>
          ),
        }))}
      />
    </Card>
  );
}
