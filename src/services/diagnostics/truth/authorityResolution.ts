/*
 * Turns an authority snapshot of unknown shape into a flat summary that says which source won the
 * worker's session and why. The snapshot is read member by member into plain facts, so that a
 * malformed one yields nulls, false flags and an empty conflict list instead of an exception.
 * Those facts then run through an ordered table of conditions, and the first row that holds
 * supplies the reason code and the text. The facts themselves go into the summary unchanged beside
 * that reason.
 */
import { finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';

export interface AuthorityResolutionSummary {
  winnerSource: string | null;
  degradedState: string | null;
  bootstrapDecision: string | null;
  serverConflictRelation: string | null;
  serverConflictProjectId: string | null;
  serverConflictProjectName: string | null;
  nativeMaterializationState: string | null;
  reasonCode: string;
  /** For support, in Romanian. */
  reason: string;
  /**
   * Only the text entries of the snapshot's list, in the order in which they stood there.
   */
  conflicts: string[];
  staleNativeProjection: boolean;
  bootstrappedFromServer: boolean;
  /**
   * This and hasNativeProjection come from the caller, not from the snapshot. No row of the table
   * looks at them, so they inform the reader without changing the reason.
   */
  hasCanonicalLocalSession: boolean;
  hasNativeProjection: boolean;
  /**
   * Not read from a member of its own: it is true when conflicts holds 'external_server_conflict'.
   */
  hasExternalServerConflict: boolean;
  updatedAt: number | null;
}

/**
 * What a condition may look at: the summary without the two members that the table itself
 * supplies.
 */
type Facts = Omit<AuthorityResolutionSummary, 'reasonCode' | 'reason'>;

/**
 * These two build conditions. A row can use one as it stands, as with won('legacy'), or call it
 * with the facts inside a longer condition, as with won('offline_v2')(facts) &&
 * facts.hasExternalServerConflict.
 */
const has = (code: string) => (facts: Facts) => facts.conflicts.includes(code);
const won = (source: string) => (facts: Facts) => facts.winnerSource === source;

/** The first that holds explains the session. */
const REASONS: readonly [holds: (facts: Facts) => boolean, reasonCode: string, reason: string][] = [
  [
    ({ degradedState }) => degradedState === 'same_worker_dual_device_conflict',
    'same_worker_dual_device_conflict',
    'OfflineV2 a ramas adevarul local, dar acelasi worker apare cu o sesiune activa diferita pe server. Cazul este tratat explicit ca degradat pana la reconciliere.',
  ],
  [
    has('startup_materialization_stalled'),
    'startup_materialization_stalled_without_safe_winner',
    'Resolverul a blocat promovarea sesiunii locale deoarece acelasi pontaj deschis a depasit fereastra de materializare nativa fara confirmare din pointerul de sesiune activa al aplicatiei sau din proiectia nativa.',
  ],
  [
    ({ bootstrapDecision }) => bootstrapDecision === 'blocked_recent_local_conflict',
    'server_bootstrap_blocked_recent_local_conflict',
    'Resolverul a refuzat bootstrap-ul din server deoarece activitatea locala recenta ar fi intrat in conflict cu sesiunea activa raportata de server pentru acest worker.',
  ],
  [
    (facts) =>
      has('native_materialization_incomplete')(facts) || ![null, 'clean'].includes(facts.nativeMaterializationState),
    'native_materialization_incomplete',
    'Tranziția nativă a fost detectată, dar materializarea durabilă în OfflineV2 sau retragerea proiecției native nu este încă finalizată.',
  ],
  [
    (facts) => won('offline_v2')(facts) && facts.hasExternalServerConflict,
    'offline_v2_won_over_conflicting_server_state',
    'OfflineV2 a ramas sursa canonica locala, iar o sesiune activa diferita raportata de server a fost semnalata ca conflict extern.',
  ],
  [
    (facts) => won('offline_v2')(facts) && (facts.staleNativeProjection || has('stale_native_projection')(facts)),
    'offline_v2_repaired_stale_native_projection',
    'OfflineV2 a ramas sursa canonica, iar proiectia nativa divergenta a fost tratata ca stale si realiniata la ledgerul local.',
  ],
  [
    (facts) => won('offline_v2')(facts) && has('multiple_local_open_entries')(facts),
    'offline_v2_won_over_multiple_local_entries',
    'Resolverul a pastrat OfflineV2 ca adevar canonical chiar daca au fost detectate mai multe pontaje locale deschise pentru acelasi worker.',
  ],
  [
    won('offline_v2'),
    'offline_v2_canonical_local',
    'OfflineV2 a furnizat sesiunea activa canonicala si a ramas castigatorul final al rezolvarii locale.',
  ],
  [
    won('native_projection'),
    'native_projection_adopted_into_offline_v2',
    'Proiectia nativa valida a fost adoptata in OfflineV2, apoi folosita drept adevar local canonical pentru sesiunea activa.',
  ],
  [
    won('legacy'),
    'legacy_local_session_preserved',
    'Fluxul legacy a ramas castigator doar pentru ca lane-ul OfflineV2 nu era disponibil in acest context.',
  ],
  [
    (facts) => won('server_bootstrap')(facts) || facts.bootstrappedFromServer,
    'server_bootstrap_filled_empty_local_authority',
    'Serverul a fost folosit doar pentru a reconstrui sesiunea locala dupa ce resolverul a confirmat ca ledgerul local era gol pentru acest worker.',
  ],
  [
    (facts) => won('none')(facts) && facts.hasExternalServerConflict,
    'no_safe_local_winner_external_server_conflict',
    'Resolverul nu a gasit un castigator local sigur si a pastrat conflictul extern deschis pentru audit, fara bootstrap implicit din server.',
  ],
  [
    (facts) => won('none')(facts) && facts.staleNativeProjection,
    'stale_native_projection_cleared_without_local_winner',
    'Nu a existat o sesiune locala canonica valida, iar proiectia nativa divergenta a fost tratata ca stale in loc sa fie promovata automat.',
  ],
  [
    () => true,
    'no_canonical_session_found',
    'Resolverul nu a gasit o sesiune canonica locala sigura si nu a promovat niciun mirror ca adevar operational.',
  ],
];

/** Why the worker's session came from where it came; null without an authority snapshot. */
export function deriveAuthorityResolutionSummary({
  snapshot,
  hasCanonicalLocalSession,
  hasNativeProjection,
}: {
  snapshot: unknown;
  hasCanonicalLocalSession: boolean;
  hasNativeProjection: boolean;
}): AuthorityResolutionSummary | null {
  // Null here means that there was nothing to explain. A record without usable members still gets
  // a summary, with the reason of the last row, 'no_canonical_session_found'.
  if (!isRecord(snapshot)) return null;
  const named = Array.isArray(snapshot.conflicts) ? snapshot.conflicts : [];
  // A list such as ['stale_native_projection', 7, null] keeps only its first entry, so the
  // conditions and the summary's type can rely on texts.
  const conflicts: string[] = named.filter((code) => typeof code === 'string');
  const origin = {
    winnerSource: trimmedOrNull(snapshot.source),
    degradedState: trimmedOrNull(snapshot.degradedState),
    bootstrapDecision: trimmedOrNull(snapshot.bootstrapDecision),
    serverConflictRelation: trimmedOrNull(snapshot.serverConflictRelation),
    serverConflictProjectId: trimmedOrNull(snapshot.serverConflictProjectId),
    serverConflictProjectName: trimmedOrNull(snapshot.serverConflictProjectName),
    nativeMaterializationState: trimmedOrNull(snapshot.nativeMaterializationState),
  };
  // A flag counts only when it is exactly true. A missing one, 1 or 'true' all become false.
  const signs = {
    conflicts,
    staleNativeProjection: snapshot.staleNativeProjection === true,
    bootstrappedFromServer: snapshot.bootstrappedFromServer === true,
    hasCanonicalLocalSession,
    hasNativeProjection,
    hasExternalServerConflict: conflicts.includes('external_server_conflict'),
    updatedAt: finiteOrNull(snapshot.updatedAt),
  };
  // The assertion holds because the last row accepts everything, so that row must stay last. Order
  // decides between rows that both hold: with source 'offline_v2', conflicts
  // ['external_server_conflict', 'stale_native_projection'] and nothing else set, the answer is
  // 'offline_v2_won_over_conflicting_server_state', because that row stands before the one for a
  // stale projection. A plain won('offline_v2') must likewise stay below its narrower cases.
  const [, reasonCode, reason] = REASONS.find(([holds]) => holds({ ...origin, ...signs }))!;
  return { ...origin, reasonCode, reason, ...signs };
}
