/*
 * Fixes, in tables, which project id and which time entry id leave the phone for a given input,
 * including keys that carry a place's role behind a colon.
 */
import { resolveOutboundProjectId, resolveOutboundTelemetryIdentity } from './outboundIdentity';

// Each row holds the input, the expected project and the field it came from. A target that is
// itself a place key is passed over, so 'T1:worksite' yields to 'P1'. The split is at the last
// colon, which turns 'a:b:worksite' into 'a:b', while ':worksite' has nothing before it and stays
// whole.
test.each([
  [{ projectId: 'P1:worksite' }, 'P1', 'legacyWorksiteRuntimeKey'],
  [{ projectId: 'P1:boundary_start' }, null, null],
  [{ projectId: 'P1:boundary_end' }, null, null],
  [{ projectId: 'P1:parking_anchor' }, null, null],
  [{ projectId: 'P1:worksite', targetProjectId: 'T1' }, 'T1', 'targetProjectId'],
  [{ projectId: 'P1:worksite', targetProjectId: 'T1:worksite' }, 'P1', 'legacyWorksiteRuntimeKey'],
  [{ projectId: 'P1:boundary_end', payload: { target_project_id: ' T1 ' } }, 'T1', 'targetProjectId'],
  [{ projectId: ':worksite' }, ':worksite', 'projectId'],
  [{ projectId: 'P1:' }, 'P1:', 'projectId'],
  [{ projectId: 'a:b:worksite' }, 'a:b', 'legacyWorksiteRuntimeKey'],
  [{ projectId: 'P1:canteen' }, 'P1:canteen', 'projectId'],
  [{ projectId: ' ', payload: { projectId: 'P2' } }, 'P2', 'projectId'],
  [{ siteId: 'P3' }, 'P3', 'projectId'],
  [{ payload: ['P4'] }, null, null],
  [{}, null, null],
])('the project of %j is %s', (input, projectId, source) => {
  const resolution = resolveOutboundProjectId(input);
  // Turns a null resolution into two nulls, so that rows without a project fit the same
  // comparison.
  expect([resolution?.projectId ?? null, resolution?.source ?? null]).toEqual([projectId, source]);
});

test('the key of the place travels along, wherever it stands', () => {
  // The place key is only reported beside the result; the project still comes from `projectId`.
  expect(resolveOutboundProjectId({ projectId: 'P1', payload: { siteId: 'P1:worksite' } })).toEqual({
    projectId: 'P1',
    source: 'projectId',
    rawProjectId: 'P1',
    rawRuntimeCandidateKey: 'P1:worksite',
  });
});

// Columns are the given value, the server id and the local id. 'server_5' counts as local because
// of its prefix; 'duplicate', a blank and a number give neither.
test.each([
  ['entry_1', null, 'entry_1'],
  [' local-9 ', null, 'local-9'],
  ['server_5', null, 'server_5'],
  ['duplicate', null, null],
  [' ', null, null],
  [7, null, null],
  [' k57abc ', 'k57abc', null],
])('the time entry %j', (timeEntryId, server, local) => {
  expect(resolveOutboundTelemetryIdentity({ timeEntryId })).toEqual({
    projectId: null,
    timeEntryId: server,
    localTimeEntryId: local,
  });
});
