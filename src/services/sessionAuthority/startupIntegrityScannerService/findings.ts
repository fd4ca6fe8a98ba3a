/*
 * Holds the fixed catalogue of findings and turns an entry of it into an issue that a scan result
 * can carry. Three small builders set severity and repair flag together, so an entry picks one of
 * three outcomes and adds only code and text. The catalogue is built once when the module loads
 * and shared by its users; issueOf copies an entry before details are added, which keeps the data
 * of one scan out of the next.
 */
import type { PlainRecord } from '@/utils/plainData';

interface FindingKind {
  /**
   * Not unique across the catalogue: projectionRestored and projectionRealigned both carry
   * native_projection_repaired and differ only in their message.
   */
  code: string;
  severity: 'warning' | 'critical';
  autoRepaired: boolean;
  message: string;
}

/**
 * The details belong to a single occurrence, such as a worker id or a count, and are therefore not
 * part of the catalogue entry.
 */
export interface StartupIntegrityIssue extends FindingKind {
  details?: PlainRecord;
}

/**
 * A repair that worked is only a warning, because the records agree again.
 */
const repaired = (code: string, message: string): FindingKind => ({
  code,
  severity: 'warning',
  autoRepaired: true,
  message,
});
/**
 * Still a warning although nothing was repaired: the state is reported and left as it is.
 */
const noticed = (code: string, message: string): FindingKind => ({
  code,
  severity: 'warning',
  autoRepaired: false,
  message,
});
/**
 * The only builder that yields critical, and it always pairs it with autoRepaired false.
 */
const unsolved = (code: string, message: string): FindingKind => ({
  code,
  severity: 'critical',
  autoRepaired: false,
  message,
});

/** Everything that a pass can find, in the order in which it finds it. */
export const FINDINGS = {
  tenantScopeUnavailable: noticed(
    'tenant_scope_unavailable',
    'Startup recovery was kept read-only because company ownership could not be proven.',
  ),
  severalOpenLegacyEntries: unsolved(
    'multiple_open_entries_legacy',
    'S-au detectat mai multe pontaje locale active simultan (legacy).',
  ),
  severalOpenVisits: unsolved(
    'multiple_open_entries_offline_v2',
    'S-au detectat mai multe pontaje active simultan în baza locală v2.',
  ),
  pointerRebuilt: repaired(
    'active_session_missing_recovered',
    'Sesiunea activă lipsea la pornire și a fost reconstruită din datele locale.',
  ),
  pointerRelinked: repaired(
    'active_session_relinked',
    'Sesiunea activă era inconsistentă și a fost realiniată cu datele locale.',
  ),
  pointerOrphaned: unsolved(
    'active_session_orphan_needs_review',
    'Sesiunea activă din mirror nu mai are rând local durabil și trebuie verificată înainte de curățare.',
  ),
  pointerCleared: repaired('active_session_stale_cleared', 'Sesiunea activă era stale și a fost curățată.'),
  projectionRestored: repaired(
    'native_projection_repaired',
    'Proiecția nativă lipsă a fost restaurată din sesiunea locală canonicală.',
  ),
  projectionNotRestored: unsolved(
    'native_projection_re_adoption_failed',
    'Proiecția nativă nu a putut fi restaurată din sesiunea locală canonicală.',
  ),
  projectionRealigned: repaired(
    'native_projection_repaired',
    'Projection-ul nativ a fost realiniat la sesiunea locală canonicală.',
  ),
  projectionCleared: repaired(
    'stale_native_projection_cleared',
    'Projection-ul nativ stale a fost curățat la pornire.',
  ),
  checkoutWithoutProjection: unsolved(
    'native_outbox_unresolved_after_projection_clear',
    'Există checkout nativ recuperabil după ce projection a fost deja curățat.',
  ),
  openVisitWithoutOwner: unsolved(
    'offline_v2_open_without_native_owner',
    'OfflineV2 încă deține un pontaj deschis fără owner nativ sau canonical activ.',
  ),
  claimWithoutProgress: unsolved(
    'claim_unresolved_no_progress',
    'Claim-ul de convergență a rămas fără progres până la clasificarea stalled.',
  ),
  outboxWithoutEntry: unsolved(
    'offline_v2_outbox_orphan_entry',
    'Există operații în outbox fără pontaj local asociat.',
  ),
  outboxWithoutSession: unsolved(
    'offline_v2_outbox_orphan_session',
    'Există operații în outbox fără sesiune locală asociată.',
  ),
  foreignRowsPreserved: noticed(
    'foreign_worker_preserved_rows_present',
    'Există rânduri locale păstrate pentru un alt muncitor pe acest dispozitiv.',
  ),
  scanFailed: unsolved('scan_error', 'Scanner-ul de integritate a întâmpinat o eroare.'),
} satisfies Record<string, FindingKind>;

/**
 * The key details is left out altogether when none are given, instead of being set to undefined.
 * An empty object is truthy and is kept.
 */
export function issueOf(finding: FindingKind, details?: PlainRecord): StartupIntegrityIssue {
  return details ? { ...finding, details } : { ...finding };
}
