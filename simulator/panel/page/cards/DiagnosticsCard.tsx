/*
 * Presents what the backend has received about a phone's ability to record: a health snapshot as
 * three sentences, and the incidents as a list. Both kinds of record are fetched in one reading
 * and cast to the application's own diagnostics types. The card only reads and sends no changes.
 */
import type { DiagnosticsIncident } from '@/services/diagnostics/incidents/incident';
import type { RuntimeHealthSnapshot } from '@/services/diagnostics/upload/runtimeHealth';
import { dayOf, exactTimeOf } from '../format';
import { backend } from '../links';
import { Card, Empty, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const inWords = (code: string) => code.replaceAll('_', ' ');
const moment = (at: number) => `${dayOf(at)} ${exactTimeOf(at)}`;

/** What the office learns of a phone that cannot record as it should. */
export function DiagnosticsCard({ workerId }: CardProps) {
  // Incidents come first and health second; the lookups by index below depend on this order.
  const received = useReading(() =>
    Promise.all([
      backend.listEvidenceRecords({ workerId, kind: 'incident' }),
      backend.listEvidenceRecords({ workerId, kind: 'runtimeHealth' }),
    ]),
  ).value;
  // The `map` always builds a new array, so the in-place `sort` further down does not reorder the
  // records held by the reading.
  const incidents = (received?.[0] ?? []).map(({ incident }) => incident as DiagnosticsIncident);
  // Takes the first snapshot in the list. It is undefined both before the reading arrives and when
  // no snapshot was received, and either case leads to the text that the phone has not reported.
  const health = received?.[1][0] as RuntimeHealthSnapshot | undefined;
  // An empty list of reason codes joins to an empty string, which is falsy, so the `||` supplies
  // the reassuring sentence. A missing battery level is shown as '?'.
  const facts = health && [
    `${inWords(health.effectiveState)} at ${moment(health.capturedAt)}`,
    health.reasonCodes.map(inWords).join(', ') || 'nothing speaks against recording',
    `battery ${health.batteryLevel ?? '?'} %, ${health.sync?.nativeOutboxStale ? 'old rows wait' : 'no old rows'}`,
  ];
  // The incident seen most recently comes first. The aside counts just those with status 'open',
  // and only 'resolved' is marked as good.
  return (
    <Card title="The phone's health" aside={`${incidents.filter(({ status }) => status === 'open').length} open`}>
      {facts ? facts.map((fact) => <p key={fact}>{fact}</p>) : <Empty>The phone has not reported yet.</Empty>}
      <Lines
        title="Incidents"
        none="Nothing has kept this phone from recording."
        lines={incidents
          .sort((one, other) => other.lastSeenAt - one.lastSeenAt)
          .map((incident) => ({
            key: incident.localIncidentKey,
            title: `${inWords(incident.class)}: ${inWords(incident.reasonCode)}`,
            detail: `${incident.occurrences} times since ${moment(incident.firstSeenAt)}`,
            state: incident.status,
            isGood: incident.status === 'resolved',
          }))}
      />
    </Card>
  );
}
