/*
 * Lists the days a worker disputes and lets the office approve or reject those still pending. The
 * name and the answer's text are typed once at the top and go along with whichever row's button is
 * pressed. Each dispute is condensed into one line of text by a helper.
 */
import { useState } from 'react';
import type { Tables } from '../../../backend/schema';
import { dayOf, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines, TextRow } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Each optional part yields either its text or a falsy value, and `filter(Boolean)` drops the
 * latter before joining. With 7.5 recorded and 8 claimed hours, the line holds the quoted message,
 * 'recorded 7.50 h' and 'claims 8.00 h', with dots between them. Numbers are compared with
 * undefined and not tested for truth, so that 0 recorded hours still appear as 'recorded 0.00 h'.
 */
function claimsOf(dispute: Tables['disputes'], site: string | undefined): string {
  const { message, recordedHours, claimedHours, claimedCheckIn, claimedCheckOut, resolution } = dispute;
  return [
    `“${message}”`,
    recordedHours !== undefined && `recorded ${recordedHours.toFixed(2)} h`,
    claimedHours !== undefined && `claims ${claimedHours.toFixed(2)} h`,
    claimedCheckIn !== undefined && `arrived ${timeOf(claimedCheckIn)}`,
    claimedCheckOut !== undefined && `left ${timeOf(claimedCheckOut)}`,
    site && `at ${site}`,
    resolution && `answer: ${resolution}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function DisputesCard({ workerId, backendReading, act }: CardProps) {
  const disputes = useReading(() => backend.listDisputes({ workerId })).value ?? [];
  // Shared by all rows and not cleared after an answer, so the next dispute is answered with the
  // same name and text unless they are edited.
  const [name, setName] = useState('Elena Stanciu');
  const [text, setText] = useState('');
  // Gives undefined when the dispute names no site or the project is not in the reading;
  // `claimsOf` then leaves the site out.
  const siteName = (id: string | undefined) => backendReading.projects.find(({ _id }) => _id === id)?.name;
  // The buttons are created anew on each render, so a click sends the name and text as they stand
  // in the fields at that moment.
  const answer = (disputeId: string, status: 'approved' | 'rejected', label: string) => (
    <button type="button" onClick={() => act(() => backend.answerDispute({ disputeId, status, name, text }))}>
      {label}
    </button>
  );
  return (
    <Card title="Disputes" aside="An answer changes no hours">
      <TextRow label="Who answers" value={name} onChange={setName} />
      <TextRow label="The answer" value={text} onChange={setText} />
      <Lines
        title="Days to check"
        none="The worker disputes no day."
        lines={disputes.map((dispute) => ({
          key: dispute._id,
          title: `${dayOf(dispute.date)}, ${dispute.type.replace('_', ' ')}`,
          detail: claimsOf(dispute, siteName(dispute.claimedProjectId)),
          state: dispute.status,
          isGood: dispute.status === 'approved',
          buttons: dispute.status === 'pending' && (
            <>
              {answer(dispute._id, 'approved', 'Approve')}
              {answer(dispute._id, 'rejected', 'Reject')}
            </>
          ),
        }))}
      />
    </Card>
  );
}
