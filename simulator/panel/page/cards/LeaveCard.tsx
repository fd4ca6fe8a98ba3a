import { useState } from 'react';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { dayOf } from '../format';
import { backend } from '../links';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

export function LeaveCard({ workerId, reading, act }: CardProps) {
  const year = Number(toRomaniaDateKey(reading.now).slice(0, 4));
  const requests = useReading(() => backend.listLeave({ workerId })).value ?? [];
  const balance = useReading(() => backend.readLeaveBalance({ workerId, year })).value;
  const [reason, setReason] = useState('');
  const [days, setDays] = useState('21');
  const setBalance = (to: number | 'conflict' | null) =>
    act(() => backend.setLeaveBalance({ workerId, year, days: to }));
  const decision = (absenceId: string, status: 'approved' | 'rejected', label: string) => (
    <button type="button" onClick={() => act(() => backend.decideLeave({ absenceId, status, reason }))}>
      {label}
    </button>
  );
  const left =
    balance?.kind === 'available' ? `${balance.daysRemaining} of ${balance.daysEntitled} days left` : balance?.reason;
  return (
    <Card title="Leave" aside={left && `${year}: ${left}`}>
      <div className="entry">
        <input
          type="number"
          min={0}
          aria-label="Days of annual leave"
          value={days}
          onChange={({ target }) => setDays(target.value)}
        />
        <button type="button" disabled={days === ''} onClick={() => setBalance(Number(days))}>
          Set balance
        </button>
        <button type="button" onClick={() => setBalance(null)}>
          Remove it
        </button>
        <button type="button" onClick={() => setBalance('conflict')}>
          Mark as in conflict
        </button>
      </div>
      <div className="entry">
        <input
          aria-label="Reason for a rejection"
          placeholder="Reason for a rejection"
          value={reason}
          onChange={({ target }) => setReason(target.value)}
        />
      </div>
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
