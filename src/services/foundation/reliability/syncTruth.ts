/**
 * Reduces the session on the phone, the session on the server, the sync queue and the reported
 * conflicts to one verdict for display and decisions. An ordered list of rules is searched and the
 * first match supplies the verdict, either as a fixed object or computed from the input; a default
 * covers the case no rule claims. Shared presets keep severity and actionability in step. The
 * resulting code can then be tested for trouble, which the heartbeat uses to speed up.
 */
export type SyncTruthCode =
  | 'dual_device_conflict'
  | 'startup_materialization_stalled'
  | 'native_materialization_incomplete'
  | 'external_server_conflict_same_project'
  | 'external_server_conflict_other_project'
  | 'external_server_conflict'
  | 'stale_native_projection'
  | 'server_bootstrap_recovered'
  | 'server_synced'
  | 'idle'
  | 'server_only_recovery'
  | 'local_only_offline'
  | 'local_only_sync_error'
  | 'local_only_pending_sync';

export interface SyncTruthState {
  code: SyncTruthCode;
  severity: 'ok' | 'warning' | 'critical';
  /** Whether the worker can act, the phone repairs by itself, or a new attendance action must wait. */
  actionability: 'ready' | 'recovering' | 'blocked';
  label: string;
  /**
   * Finer than the code in places: a pending and a stalled native transition share a code but
   * differ here.
   */
  reasonCode: string;
  reason: string;
  /** The local state still has to reach the server or be confirmed by it. */
  pendingServerSync: boolean;
}

export interface SyncTruthInput {
  hasLocalActiveSession: boolean;
  hasServerActiveEntry: boolean;
  /**
   * Read by the last three rules alone, so it has no influence unless just the phone has an open
   * session.
   */
  syncStatus: {
    isOnline: boolean;
    isSyncing: boolean;
    pendingCount: number;
    failedCount: number;
    lastError?: string | null;
  };
  authoritySource?: string | null;
  authorityConflicts?: readonly string[] | null;
  authorityDegradedState?: string | null;
  authorityServerConflictRelation?: string | null;
  authorityServerConflictProjectName?: string | null;
  bootstrappedFromServer?: boolean | null;
  staleNativeProjection?: boolean | null;
  /**
   * Null or missing counts as "clean".
   */
  nativeMaterializationState?: 'clean' | 'pending' | 'stalled' | 'failed_terminal' | null;
}

/**
 * The test may return any truthy value, which lets rules pass on strings and optional flags
 * directly. The verdict is a function where its text or flags depend on the input.
 */
interface Rule {
  applies: (input: SyncTruthInput) => unknown;
  verdict: SyncTruthState | ((input: SyncTruthInput) => SyncTruthState);
}

const ready = { severity: 'ok', actionability: 'ready', pendingServerSync: false } as const;
/**
 * Leaves out pendingServerSync because it differs between recovering verdicts; the SyncTruthState
 * type makes each of them supply it.
 */
const recovering = { severity: 'warning', actionability: 'recovering' } as const;
/**
 * Every blocked verdict also reports the server as still pending.
 */
const blocked = { severity: 'critical', actionability: 'blocked', pendingServerSync: true } as const;

/**
 * Matches a whole entry exactly, and a null or missing list yields undefined, which counts as no
 * conflict.
 */
const hasConflict = (input: SyncTruthInput, conflict: string) => input.authorityConflicts?.includes(conflict);

/**
 * Tells terminal failure and stalling, which block the worker, from a transition that can still
 * finish by itself.
 */
function nativeMaterializationVerdict({ nativeMaterializationState: state }: SyncTruthInput): SyncTruthState {
  const common = { code: 'native_materialization_incomplete', label: 'Materializare în curs' } as const;
  const unfinished = 'Tranziția nativă a fost detectată, dar ledgerul local încă finalizează materializarea durabilă.';
  if (state === 'failed_terminal') {
    return {
      ...common,
      ...blocked,
      reasonCode: 'native_materialization_failed_terminal',
      reason: 'Tranziția nativă a fost detectată, dar materializarea locală a eșuat terminal și necesită intervenție.',
    };
  }
  if (state === 'stalled') {
    return { ...common, ...blocked, reasonCode: 'native_materialization_stalled', reason: unfinished };
  }
  // Also reached with a clean or missing state, when the conflict list alone names the incomplete
  // transition.
  return {
    ...common,
    ...recovering,
    pendingServerSync: true,
    reasonCode: 'native_materialization_pending',
    reason: unfinished,
  };
}

/**
 * The relation picks the code and the project name picks the wording, while the reason code stays
 * the same throughout.
 */
function serverConflictVerdict(input: SyncTruthInput): SyncTruthState {
  const common = { ...blocked, reasonCode: 'local_authority_conflicts_with_server' };
  const relation = input.authorityServerConflictRelation;
  // Returns before the project name is looked at, since this wording does not need it.
  if (relation === 'same_project') {
    return {
      ...common,
      code: 'external_server_conflict_same_project',
      label: 'Conflict același proiect',
      reason: 'Serverul vede deja un pontaj activ pe același proiect. Verificați dublura înainte de un nou check-in.',
    };
  }
  const projectName = input.authorityServerConflictProjectName;
  // An unknown or missing relation gets the plain code. An empty name counts as missing, so the
  // sentence never has a gap where the project should stand.
  return {
    ...common,
    code: relation === 'other_project' ? 'external_server_conflict_other_project' : 'external_server_conflict',
    label: 'Conflict extern',
    reason: projectName
      ? `Serverul raportează un pontaj activ pe ${projectName}. Cazul trebuie reconciliat înainte de o nouă acțiune.`
      : 'Aplicația păstrează sesiunea locală, dar serverul raportează un alt pontaj activ pentru același worker. Cazul trebuie auditat.',
  };
}

/**
 * The first rule that applies gives the verdict. What makes the session itself doubtful stands before every
 * session and queue state; from "local_only_offline" on, only the phone has an open session.
 */
const RULES: readonly Rule[] = [
  {
    // First in the list, so a conflict between two phones hides whatever else is reported,
    // including a session open on both sides.
    applies: (input) => input.authorityDegradedState === 'same_worker_dual_device_conflict',
    verdict: {
      ...blocked,
      code: 'dual_device_conflict',
      label: 'Conflict dispozitive',
      reasonCode: 'same_worker_dual_device_conflict',
      reason:
        'Workerul are o sesiune activa locala care nu se potriveste cu sesiunea activa vazuta pe server. Cazul ramane degradat pana la reconciliere.',
    },
  },
  {
    applies: (input) => hasConflict(input, 'startup_materialization_stalled'),
    verdict: {
      ...blocked,
      code: 'startup_materialization_stalled',
      label: 'Recuperare incompletă',
      reasonCode: 'startup_materialization_stalled',
      reason:
        'Aplicația nu a putut confirma în siguranță sesiunea locală după pornire. Necesită recuperare înainte de o nouă acțiune.',
    },
  },
  {
    // Either source is enough: the state field or an entry in the conflict list.
    applies: (input) =>
      ['pending', 'stalled', 'failed_terminal'].includes(input.nativeMaterializationState ?? 'clean') ||
      hasConflict(input, 'native_materialization_incomplete'),
    verdict: nativeMaterializationVerdict,
  },
  {
    // Stands before the projection rule, so a list naming both conflicts gives the blocked verdict
    // and not the recovering one.
    applies: (input) => hasConflict(input, 'external_server_conflict'),
    verdict: serverConflictVerdict,
  },
  {
    applies: (input) => input.staleNativeProjection || hasConflict(input, 'stale_native_projection'),
    // Computed because the server is still pending just when the phone alone has a session. With
    // both open, or neither, the flag is false.
    verdict: (input) => ({
      ...recovering,
      code: 'stale_native_projection',
      label: 'Proiecție nativă reparată',
      reasonCode: 'native_projection_realigned_to_local',
      reason: 'Starea nativă a fost diferită de ledgerul local canonical și a fost realiniată la sesiunea locală.',
      pendingServerSync: input.hasLocalActiveSession && !input.hasServerActiveEntry,
    }),
  },
  {
    // Needs a local session: a bootstrap that left nothing open falls through to "idle". It stands
    // before the check for both sides, so a rebuilt session is reported as recovered even when the
    // server has it too.
    applies: (input) =>
      input.hasLocalActiveSession && (input.bootstrappedFromServer || input.authoritySource === 'server_bootstrap'),
    verdict: {
      ...recovering,
      code: 'server_bootstrap_recovered',
      label: 'Recuperat din server',
      reasonCode: 'server_session_bootstrapped_into_local',
      reason: 'Sesiunea locală a fost reconstruită din server deoarece ledgerul local era gol pentru acest worker.',
      pendingServerSync: false,
    },
  },
  {
    // This rule and the next two settle every case except a session open on the phone alone, which
    // is why the rules after them need not test the sessions again.
    applies: (input) => input.hasLocalActiveSession && input.hasServerActiveEntry,
    verdict: {
      ...ready,
      code: 'server_synced',
      label: 'Sincronizat',
      reasonCode: 'open_time_entry_on_server',
      reason: 'Pontajul este activ atât local, cât și pe server.',
    },
  },
  {
    applies: (input) => !input.hasLocalActiveSession && !input.hasServerActiveEntry,
    verdict: {
      ...ready,
      code: 'idle',
      label: 'Inactiv',
      reasonCode: 'no_active_session',
      reason: 'Nu există pontaj activ local sau pe server.',
    },
  },
  {
    // With the idle case already taken, a missing local session means that the server has one.
    applies: (input) => !input.hasLocalActiveSession,
    verdict: {
      ...recovering,
      code: 'server_only_recovery',
      label: 'Activ pe server (recuperare locală)',
      reasonCode: 'server_session_not_yet_recovered_locally',
      reason: 'Serverul are pontaj activ; aplicația locală trebuie să refacă sesiunea.',
      pendingServerSync: false,
    },
  },
  {
    // Comes before the error rule, so failures counted while offline show as recovering and do not
    // block the worker.
    applies: ({ syncStatus }) => !syncStatus.isOnline,
    verdict: {
      ...recovering,
      code: 'local_only_offline',
      label: 'Activ local (offline)',
      reasonCode: 'offline_local_queue',
      reason: 'Pontajul este salvat local și va fi sincronizat când revine internetul.',
      pendingServerSync: true,
    },
  },
  {
    // One failed item or a non-empty error text is enough, even while other work is still queued.
    // An empty text or null does not count.
    applies: ({ syncStatus }) => syncStatus.failedCount > 0 || syncStatus.lastError,
    verdict: {
      ...blocked,
      code: 'local_only_sync_error',
      label: 'Activ local (eroare sync)',
      reasonCode: 'sync_error_blocks_server_visibility',
      reason: 'Pontajul rulează local, dar sincronizarea la server are erori și necesită retry.',
    },
  },
  {
    // Shares its code with the default below, so the heartbeat treats both alike.
    applies: ({ syncStatus }) => syncStatus.isSyncing || syncStatus.pendingCount > 0,
    verdict: {
      ...recovering,
      code: 'local_only_pending_sync',
      label: 'Activ local (în așteptare sync)',
      reasonCode: 'pending_sync_queue',
      reason: 'Pontajul local este activ și așteaptă confirmarea pe server.',
      pendingServerSync: true,
    },
  },
];

/**
 * Left for a session known to the phone alone while it is online with no error, nothing syncing
 * and nothing queued.
 */
const EVENTUAL_CONSISTENCY: SyncTruthState = {
  ...recovering,
  code: 'local_only_pending_sync',
  label: 'Activ local (în așteptare sync)',
  reasonCode: 'eventual_consistency_window',
  reason: 'Pontajul local este activ; serverul încă nu a confirmat sesiunea.',
  pendingServerSync: true,
};

/** Whether the phone and the server agree about the worker's open session, in one verdict. */
export function deriveSyncTruthState(input: SyncTruthInput): SyncTruthState {
  // Rules after the first match are not evaluated, so moving a rule changes the verdict wherever
  // two of them overlap.
  const verdict = RULES.find((rule) => rule.applies(input))?.verdict ?? EVENTUAL_CONSISTENCY;
  // Fixed verdicts are copied so that a caller who changes the result does not change the rule for
  // later calls; computed ones are new objects already.
  return typeof verdict === 'function' ? verdict(input) : { ...verdict };
}

/** Verdicts that ask for quick recovery. Two phones in conflict do not: that waits for the office. */
const TROUBLE_CODES: ReadonlySet<string> = new Set<SyncTruthCode>([
  'local_only_sync_error',
  'external_server_conflict',
  'external_server_conflict_same_project',
  'external_server_conflict_other_project',
  'startup_materialization_stalled',
  'native_materialization_incomplete',
]);

export function isSyncTrouble(syncTruthCode: string | null | undefined): boolean {
  // Null and undefined become an empty string, which is not among the codes, so no verdict means
  // no trouble. An unknown code gives false as well.
  return TROUBLE_CODES.has(syncTruthCode ?? '');
}
