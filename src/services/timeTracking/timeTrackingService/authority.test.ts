/*
 * Checks which stage a recorded resolution reports, under which operation id, and that the
 * service's snapshot cannot be altered by whoever reads it.
 */
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import type { SessionAuthorityResolution } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { TimeTrackingService } from '.';
import { LOCAL_AUTHORITY } from './authority';

const resolution: SessionAuthorityResolution = {
  ...LOCAL_AUTHORITY,
  source: 'offline_v2',
  canonicalSession: null,
  nativeProjectionSession: null,
  recoverableCheckoutTransitionId: null,
};

// The last two cases fix the order of the stages: an external conflict outranks a skipped
// bootstrap, and a filled local session outranks a stalled materialization.
test.each<[Partial<SessionAuthorityResolution>, string[]]>([
  [{}, []],
  [{ bootstrapDecision: 'skipped_existing_local' }, ['server_bootstrap_skipped_existing_local']],
  [
    { bootstrapDecision: 'skipped_existing_local', conflicts: ['external_server_conflict'] },
    ['external_server_conflict_detected'],
  ],
  [
    { bootstrapDecision: 'filled_empty_local', conflicts: ['startup_materialization_stalled'] },
    ['server_bootstrap_applied'],
  ],
])('of a resolution with %j is reported %j', (changes, stages) => {
  const capture = jest.spyOn(criticalOperationTelemetryService, 'captureEvent');
  capture.mockClear();
  const service = new TimeTrackingService();
  service.recordAuthorityResolution({ ...resolution, ...changes }, { serverEntryId: ' server-1 ' });
  expect(capture.mock.calls.map(([event]) => event.stage)).toEqual(stages);
  // The id was passed with blanks around it and has to be trimmed before it becomes part of the
  // operation id.
  for (const [event] of capture.mock.calls) expect(event.operationId).toBe('server_bootstrap_server-1');

  const snapshot = service.getAuthoritySnapshot();
  // Lands in the reader's copy of the list; the next read must still show only what the resolution
  // brought.
  snapshot.conflicts.push('stale_native_projection');
  expect(service.getAuthoritySnapshot().conflicts).toEqual(changes.conflicts ?? []);
});
