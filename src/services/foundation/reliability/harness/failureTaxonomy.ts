/**
 * Grades broken invariants by how grave they are. A taxonomy maps the code of an invariant to a
 * severity and the reason for it, and the lookup at the end falls back to the mildest grade for a
 * code without a rule. The list of severities is also the source of their type, so a new grade is
 * added in one place.
 */
export const SEVERITIES = ['P0', 'P1', 'P2'] as const;
/** P0 is the gravest. */
export type FailureSeverity = (typeof SEVERITIES)[number];

/**
 * The rules are keyed by invariant code, and the key must be spelled exactly as the judges report
 * it.
 */
export interface FailureTaxonomy {
  version: string;
  rules: Readonly<Record<string, { severity: FailureSeverity; rationale: string }>>;
}

/**
 * Wrong pay, lost entries and mixed tenants are P0 here. A misspelled key raises no error: its
 * invariant silently drops to P2.
 */
export const DEFAULT_FAILURE_TAXONOMY: FailureTaxonomy = {
  version: '2026-02-28',
  rules: {
    INV_SINGLE_ACTIVE_SESSION: {
      severity: 'P0',
      rationale: 'Session split produce pontaj invalid si risc direct pe payroll.',
    },
    INV_DUPLICATE_ENTRY: { severity: 'P0', rationale: 'Intrari duplicate impacteaza plata si conformitate legala.' },
    INV_DATA_LOSS: { severity: 'P0', rationale: 'Pierderea de date de pontaj este blocant de productie.' },
    INV_WRONG_OVERTIME: {
      severity: 'P0',
      rationale: 'Calcul overtime incorect afecteaza direct plata si conformitatea.',
    },
    INV_PAYROLL_MISMATCH: {
      severity: 'P0',
      rationale: 'Diferentele intre mobil/backend/export sunt risc legal si financiar.',
    },
    INV_UNJUSTIFIED_CRASH: {
      severity: 'P1',
      rationale: 'Crash-urile in flux critic degradeaza sever operarea in teren.',
    },
    INV_QUEUE_INTEGRITY: {
      severity: 'P1',
      rationale: 'Coada corupta poate duce la replay partial sau ordine gresita.',
    },
    INV_IDEMPOTENCY_PRESERVED: { severity: 'P1', rationale: 'Fara idempotenta apar duplicari la retry/reconnect.' },
    INV_MERGE_DETERMINISTIC: {
      severity: 'P1',
      rationale: 'Merge nedeterminist produce stari imposibil de reconciliat.',
    },
    INV_GEOFENCE_TRANSITION_CORRECT: {
      severity: 'P1',
      rationale: 'Tranzitii geofence incorecte afecteaza check-in/out automat.',
    },
    INV_SENSOR_PIPELINE_STABLE: {
      severity: 'P2',
      rationale: 'Degradarea senzorilor afecteaza inferenta, dar nu blocheaza mereu pontajul.',
    },
    INV_TELEMETRY_ORDER: {
      severity: 'P2',
      rationale: 'Ordinea gresita reduce calitatea analiticelor si diagnosticului.',
    },
    INV_CROSS_TENANT_ISOLATION: { severity: 'P0', rationale: 'Breach de tenant este incident critic de securitate.' },
    INV_INVITE_RELOGIN_SAFE: {
      severity: 'P1',
      rationale: 'Fluxul de invitatie/login defect blocheaza onboarding-ul muncitorilor.',
    },
    INV_ARTIFACTS_COMPLETE: { severity: 'P2', rationale: 'Fara evidenta completa nu se poate face triere eficienta.' },
    INV_REPRO_PROVIDED: { severity: 'P2', rationale: 'Fail fara repro reduce viteza de remediere.' },
  },
};

/**
 * A given taxonomy replaces the default one whole, without merging: if it lacks INV_DATA_LOSS,
 * that code is graded P2 although the default says P0.
 */
export function classifyInvariantSeverity(
  code: string,
  taxonomy: FailureTaxonomy = DEFAULT_FAILURE_TAXONOMY,
): FailureSeverity {
  // The check for an own key keeps names that objects inherit, such as toString, from being read
  // as rules.
  return (Object.hasOwn(taxonomy.rules, code) && taxonomy.rules[code]?.severity) || 'P2';
}
