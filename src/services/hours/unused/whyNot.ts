/*
 * Explains to a worker why attendance did not start by itself, as a list of causes with a
 * suggested fix for each. Permissions, the mock flag, the nearest site and the core's projection
 * are checked independently, so several causes can appear together. Their order is simply the
 * order in which the candidates are written. Nothing is fetched or stored here: the caller
 * supplies the state and the current time, and only the support number is read from the
 * configuration.
 */
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { supportPhone } from '@/config/supportContact';
import { finiteOrNull } from '@/utils/plainData';

export interface WhyNotInput {
  /**
   * Location must be exactly 'granted', and any other value is a cause. The two optional ones
   * count only when they are 'denied', so a missing value raises nothing.
   */
  permissions: { location: string; locationServices?: string; batteryOptimization?: string };
  isMocked?: boolean;
  /** In metres. */
  nearestSite?: { dist: number; radius: number; name?: string | null } | null;
  /**
   * Either field may be missing: without a reason code there is no engine cause, and without a
   * decision time the age is null.
   */
  projection?: Partial<Pick<AttendanceCoreUiProjection, 'blockingReasonCode' | 'lastDecisionAt'>> | null;
}

export interface WhyNotCause {
  kind:
    | 'permission_location'
    | 'location_services_off'
    | 'battery_restricted'
    | 'mock_location'
    | 'outside_zone'
    | 'engine_blocked'
    | 'no_known_problem';
  title: string;
  fix: { label: string; action: 'permissions' | 'support' | 'none' };
}

export interface WhyNotExplanation {
  headline: string;
  /** Never empty. */
  causes: WhyNotCause[];
  proofLine: string;
  /**
   * Null means that no decision time is known, which differs from 0, a decision made just now.
   */
  lastDecisionAgeMs: number | null;
}

/**
 * Looked up by the projection's reason code. A code without an entry here still produces a cause,
 * with the general text below, so a new code needs no change to be reported.
 */
const BLOCKING_REASONS = new Map([
  [
    'battery_optimization_risk',
    'Telefonul ține aplicația adormită (optimizare de baterie) — Orvanta nu se poate baza pe ea.',
  ],
  [
    'unused_app_auto_revoke_risk',
    'Telefonul e setat să taie permisiunile aplicației dacă nu o folosești — oprește asta din Permisiuni.',
  ],
  ['permissions_missing', 'Lipsesc permisiuni de locație.'],
  ['location_unavailable', 'Nu primim locația de la telefon chiar acum.'],
  ['mock_location', 'Locația raportată pare falsificată.'],
]);
const OTHER_BLOCKING_REASON =
  'Sistemul de pontaj e blocat de o setare a telefonului — sună la suport și o rezolvăm împreună.';

function findCauses({ permissions, isMocked, nearestSite: site, projection }: WhyNotInput): WhyNotCause[] {
  // Shared by the blocked engine and by the fallback for when no cause is found.
  const support = { label: `Sună la suport · ${supportPhone()}`, action: 'support' } as const;
  const blockingReason = projection?.blockingReasonCode;
  // Each entry is either a cause or false, and its position decides its rank, so moving one
  // changes what the worker reads first. The distance is compared before rounding: at 100.4 m from
  // a site with a radius of 100 m the worker is outside, though both numbers read 100 in the
  // title.
  const candidates: (WhyNotCause | false)[] = [
    permissions.location !== 'granted' && {
      kind: 'permission_location',
      title: 'Aplicația nu are voie să vadă locația — fără ea nu te putem ponta.',
      fix: { label: 'Deschide permisiunile', action: 'permissions' },
    },
    permissions.locationServices === 'denied' && {
      kind: 'location_services_off',
      title: 'Butonul de Locație al telefonului e oprit.',
      fix: { label: 'Pornește Locația', action: 'permissions' },
    },
    permissions.batteryOptimization === 'denied' && {
      kind: 'battery_restricted',
      title: 'Bateria ține aplicația adormită — pontajul poate rata intrarea.',
      fix: { label: 'Repară din permisiuni', action: 'permissions' },
    },
    !!isMocked && {
      kind: 'mock_location',
      title: 'Locația pare falsificată (mock) — Orvanta e oprit până revine GPS-ul real.',
      fix: { label: 'Repornește telefonul', action: 'none' },
    },
    !!site &&
      site.dist > site.radius && {
        kind: 'outside_zone',
        title: `Ești la ~${Math.round(site.dist)}m de ${site.name || 'zona de lucru'} — pontajul pornește când intri în zonă (${Math.round(site.radius)}m).`,
        fix: { label: 'Vezi harta', action: 'none' },
      },
    !!blockingReason && {
      kind: 'engine_blocked',
      title: BLOCKING_REASONS.get(blockingReason) ?? OTHER_BLOCKING_REASON,
      fix: support,
    },
  ];
  const causes = candidates.filter((cause) => cause !== false);
  const title = 'Nu vedem nicio problemă — dacă tot nu te pontează, sună-ne și o rezolvăm împreună.';
  // Keeps the list from being empty: when every check passes, one entry says so and points to
  // support.
  return causes.length > 0 ? causes : [{ kind: 'no_known_problem', title, fix: support }];
}

/** Why automatic attendance did not check the worker in, the most basic cause first. */
export function deriveWhyNot(input: WhyNotInput & { now: number }): WhyNotExplanation {
  // A decision time later than the current time gives an age of 0, not a negative one.
  const lastDecisionAt = finiteOrNull(input.projection?.lastDecisionAt);
  return {
    headline: 'De ce nu te-a pontat?',
    causes: findCauses(input),
    proofLine: 'Fiecare decizie rămâne salvată pe telefonul tău — e dovada ta dacă apare vreodată o neînțelegere.',
    lastDecisionAgeMs: lastDecisionAt === null ? null : Math.max(0, input.now - lastDecisionAt),
  };
}
