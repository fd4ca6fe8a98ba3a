/*
 * Pins the verdict for each combination of local session, server session, queue state and reported
 * conflict. Most inputs are built by changing a few fields of a calm starting state, and several
 * make two rules true at once to prove which one wins. Codes, actionability and reason codes are
 * compared, since different rules may share a code.
 */
import { deriveSyncTruthState, type SyncTruthInput } from './syncTruth';

/**
 * Online with nothing queued or failed, so no queue rule applies unless a case changes a field.
 */
const quiet = { isOnline: true, isSyncing: false, pendingCount: 0, failedCount: 0, lastError: null };

/**
 * Neither side has a session by default, and a syncStatus passed in replaces the quiet one as a
 * whole.
 */
function derive({
  local = false,
  server = false,
  ...rest
}: { local?: boolean; server?: boolean } & Partial<SyncTruthInput>) {
  return deriveSyncTruthState({
    hasLocalActiveSession: local,
    hasServerActiveEntry: server,
    syncStatus: quiet,
    ...rest,
  });
}

const both = { local: true, server: true };

// Rows that satisfy two rules guard the rule order: offline wins over failed items, a sync error
// over queued work, and a server conflict over a realigned projection.
test.each([
  ['nothing open', {}, 'idle', 'ready', false],
  ['nothing open after a bootstrap', { bootstrappedFromServer: true }, 'idle', 'ready', false],
  ['open on both sides', both, 'server_synced', 'ready', false],
  ['open on the server only', { server: true }, 'server_only_recovery', 'recovering', false],
  [
    'rebuilt from the server',
    { local: true, authoritySource: 'server_bootstrap' },
    'server_bootstrap_recovered',
    'recovering',
    false,
  ],
  [
    'offline with failures',
    { local: true, syncStatus: { ...quiet, isOnline: false, failedCount: 3 } },
    'local_only_offline',
    'recovering',
    true,
  ],
  [
    'a sync error',
    { local: true, syncStatus: { ...quiet, lastError: 'x', pendingCount: 1 } },
    'local_only_sync_error',
    'blocked',
    true,
  ],
  [
    'a realigned projection',
    { ...both, authorityConflicts: ['stale_native_projection'] },
    'stale_native_projection',
    'recovering',
    false,
  ],
  [
    'a realigned projection of a local session',
    { local: true, staleNativeProjection: true },
    'stale_native_projection',
    'recovering',
    true,
  ],
  [
    'a server conflict beside a realigned projection',
    { ...both, authorityConflicts: ['stale_native_projection', 'external_server_conflict'] },
    'external_server_conflict',
    'blocked',
    true,
  ],
  [
    'a stalled start',
    { authorityConflicts: ['startup_materialization_stalled'] },
    'startup_materialization_stalled',
    'blocked',
    true,
  ],
  [
    'two phones',
    { ...both, authorityDegradedState: 'same_worker_dual_device_conflict' },
    'dual_device_conflict',
    'blocked',
    true,
  ],
] as const)('%s', (_name, input, code, actionability, pendingServerSync) => {
  // The cast is needed because the rows have differing literal shapes.
  expect(derive(input as Partial<SyncTruthInput>)).toMatchObject({ code, actionability, pendingServerSync });
});

// Both cases give the same code, so the reason code tells the queue rule from the final default.
test.each([
  ['queued work', { syncStatus: { ...quiet, isSyncing: true, pendingCount: 2 } }, 'pending_sync_queue'],
  ['nothing queued', {}, 'eventual_consistency_window'],
])('a session known to the phone only, with %s, still waits for the server', (_name, input, reasonCode) => {
  expect(derive({ local: true, ...input })).toMatchObject({ code: 'local_only_pending_sync', reasonCode });
});

test.each([
  ['pending', 'recovering', 'native_materialization_pending'],
  ['stalled', 'blocked', 'native_materialization_stalled'],
  ['failed_terminal', 'blocked', 'native_materialization_failed_terminal'],
] as const)('a native transition that is %s', (nativeMaterializationState, actionability, reasonCode) => {
  // Both sides have a session here, so without the native state the verdict would be
  // "server_synced".
  expect(derive({ ...both, nativeMaterializationState })).toMatchObject({ actionability, reasonCode });
});

// An empty project name must select the general wording, and a missing relation the plain conflict
// code.
test.each([
  ['same_project', 'Depou', 'external_server_conflict_same_project', /același proiect/],
  ['other_project', '', 'external_server_conflict_other_project', /alt pontaj activ/],
  [undefined, 'Depou', 'external_server_conflict', /activ pe Depou\./],
])('a conflict with the server: %p, %p', (relation, projectName, code, reason) => {
  const state = derive({
    local: true,
    authorityConflicts: ['external_server_conflict'],
    authorityServerConflictRelation: relation,
    authorityServerConflictProjectName: projectName,
  });
  // Matches a fragment of the reason, enough to show which wording was chosen.
  expect(state).toMatchObject({ code, reason: expect.stringMatching(reason) });
});
