import { duration, exactTimeOf, stretch, timeOf } from '../format';
import { Card, Empty, Lines } from '../pieces';
import type { BackendReading, PhoneReading } from '../readings';

function decisionsOf({ projection, now }: PhoneReading): string[] {
  if (!projection) return ['This phone has no attendance core.'];
  const { activeSession, pendingCheckIn, pendingCheckOut, recentTransition, blockingReasonMessage } = projection;
  const since = activeSession?.startedAt ?? activeSession?.checkInTs;
  const outside = pendingCheckOut?.pendingSince;
  return [
    projection.trackingEnabled ? 'Watches for arrivals and departures.' : 'Does not watch now.',
    activeSession ? `At work on ${activeSession.siteName}${since ? ` since ${timeOf(since)}` : ''}.` : '',
    pendingCheckIn
      ? `Seen on ${pendingCheckIn.siteName}; checks in after ${duration(pendingCheckIn.remainingDwellMs ?? 0)}.`
      : '',
    outside ? `Seen outside for ${duration(now - outside)}; checks out when that is certain.` : '',
    recentTransition?.eventType ? `Last decision: ${recentTransition.eventType.replaceAll('_', ' ')}.` : '',
    blockingReasonMessage ?? '',
  ].filter(Boolean);
}

function CoreCard({ reading }: { reading: PhoneReading }) {
  const lines = (reading.coreOutbox ?? []).map(({ outboxId, payload, state, createdAt }) => ({
    key: outboxId,
    title: String(payload.action ?? payload.eventType ?? payload.kind),
    detail: createdAt && exactTimeOf(createdAt),
    state: state ?? 'pending',
    isGood: false,
  }));
  return (
    <Card title="1. The phone’s core decides">
      {decisionsOf(reading).map((sentence) => (
        <p key={sentence}>{sentence}</p>
      ))}
      <Lines title="Waits for the application" lines={lines} none="Nothing." />
    </Card>
  );
}

function LedgerCard({ ledger }: { ledger: PhoneReading['ledger'] }) {
  if ('error' in ledger) {
    return (
      <Card title="2. The application holds">
        <Empty>Its database cannot be read now: {ledger.error}</Empty>
      </Card>
    );
  }
  const entries = ledger.entries.map((entry) => ({
    key: entry.entry_id,
    title: entry.project_name,
    detail: stretch(entry.check_in_ts, entry.check_out_ts),
    state: entry.needs_review ? 'needs review' : entry.sync_state,
    isGood: entry.sync_state === 'synced' && !entry.needs_review,
  }));
  const outbox = ledger.outbox.map((row) => ({
    key: row.outbox_id,
    title: row.event_type,
    detail: [
      exactTimeOf(row.created_at),
      row.server_receipt_status,
      row.retry_count > 0 && `${row.retry_count} retries`,
      row.last_error_code,
    ]
      .filter(Boolean)
      .join(', '),
    state: row.state,
    isGood: row.state === 'done',
  }));
  return (
    <Card title="2. The application holds">
      <Lines title="Visits" lines={entries} none="No visits yet." />
      <Lines title="Operations for the backend" lines={outbox} none="None." />
    </Card>
  );
}

function BackendCard({ reading }: { reading: BackendReading }) {
  const entries = reading.entries.map((entry) => ({
    key: entry._id,
    title: entry.projectName,
    detail: stretch(entry.checkIn, entry.checkOut),
    state: entry.withdrawn ? 'withdrawn' : entry.operationalState,
    isGood: entry.operationalState === 'closed' && !entry.withdrawn,
  }));
  return (
    <Card title="3. The backend has">
      <Lines title="Entries of this worker" lines={entries} none="None." />
      <h3>Requests</h3>
      {reading.journal.length === 0 && <Empty>None.</Empty>}
      <ul className="journal">
        {reading.journal
          .slice(-100)
          .toReversed()
          .map(({ number, at, name, arguments: given, outcome }) => (
            <li key={number}>
              <details>
                <summary className={outcome === 'answered' ? undefined : 'waiting'}>
                  <time>{exactTimeOf(at)}</time> {name}
                </summary>
                {outcome !== 'answered' && <p>{outcome}</p>}
                <pre>{JSON.stringify(given, null, 2)}</pre>
              </details>
            </li>
          ))}
      </ul>
    </Card>
  );
}

/** An hour's road from the site to the payroll. */
export function Road({ reading, backendReading }: { reading: PhoneReading; backendReading: BackendReading }) {
  return (
    <div className="road">
      <CoreCard reading={reading} />
      <LedgerCard ledger={reading.ledger} />
      <BackendCard reading={backendReading} />
    </div>
  );
}
