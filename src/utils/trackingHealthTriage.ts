/**
 * Sums up a list of tracking health codes as one verdict for support: a class, a severity, a
 * confidence and a text. The reported codes are trimmed into a set, and a fixed list of rules is
 * searched from the top until one shares a code with it. The order of the rules is therefore their
 * priority, and moving one changes verdicts. Where no rule fits, a general verdict with the lowest
 * confidence is given, so the caller gets a result for any input.
 */
export interface TrackingHealthTriage {
  triageClass: string;
  severity: 'P1' | 'P2';
  /** Between 0 and 1. */
  confidence: number;
  /** For support: always Romanian. */
  summary: string;
}

/** The first rule that knows one of the codes decides: what explains the others comes first. */
const RULES: readonly (TrackingHealthTriage & { codes: readonly string[] })[] = [
  {
    codes: ['user_stopped_app', 'user_stopped_app_suspected'],
    triageClass: 'user_stopped_app',
    severity: 'P1',
    confidence: 0.95,
    summary: 'Aplicația pare oprită manual din Task Manager/Force Stop; necesită redeschidere și reactivare tracking.',
  },
  {
    codes: ['battery_optimization_risk', 'background_restricted'],
    triageClass: 'oem_battery_kill_suspected',
    severity: 'P1',
    confidence: 0.9,
    summary: 'Restricțiile OEM de baterie probabil opresc tracking-ul în fundal; necesită whitelisting/unrestricted.',
  },
  {
    codes: [
      'permissions_missing',
      'permission_drift',
      'permission_foreground_missing',
      'permission_background_missing',
      'permission_precise_missing',
      'consent_missing',
    ],
    triageClass: 'permissions_blocking',
    severity: 'P1',
    confidence: 0.95,
    summary: 'Permisiunile/consimțământul necesar pentru auto-pontaj lipsesc sau au fost revocate.',
  },
  {
    codes: ['location_services_disabled', 'play_services_unavailable'],
    triageClass: 'services_disabled',
    severity: 'P1',
    confidence: 0.92,
    summary: 'Serviciile de localizare ale telefonului sunt dezactivate.',
  },
  {
    codes: ['no_worksites'],
    triageClass: 'configuration_no_worksites',
    severity: 'P2',
    confidence: 0.98,
    summary: 'Worker-ul nu are șantiere/proiecte încărcate pentru geofence auto.',
  },
  {
    codes: ['tracking_disabled'],
    triageClass: 'tracking_disabled',
    severity: 'P1',
    confidence: 0.9,
    summary: 'Tracking-ul automat este dezactivat în runtime/config pentru sesiunea curentă.',
  },
  {
    codes: [
      'background_tracking_inactive',
      'provider_inactive',
      'geofence_task_inactive',
      'provider_signal_stale',
      'provider_location_sample_stale',
      'direct_boot_excluded',
    ],
    triageClass: 'native_runtime_unhealthy',
    severity: 'P1',
    confidence: 0.85,
    summary:
      'Attendance Core nativ nu raportează o stare sănătoasă; necesită redeschidere aplicație și verificare runtime nativ.',
  },
];

/**
 * Also the answer for an empty list, for input that is no list, and for codes that no rule knows.
 */
const GENERAL: TrackingHealthTriage = {
  triageClass: 'general_tracking_health',
  severity: 'P2',
  confidence: 0.5,
  summary: 'Caz generic de tracking health; necesită verificare manuală a diagnosticelor.',
};

/** One verdict for a whole list of tracking health codes. */
export function classifyTrackingHealthTriage(codes: unknown): TrackingHealthTriage {
  const texts = Array.isArray(codes) ? codes.filter((code) => typeof code === 'string') : [];
  const reported = new Set(texts.map((code) => code.trim()));
  // The rules are walked in order, not the codes: for ['no_worksites',
  // 'battery_optimization_risk'] the battery rule wins with P1, because it stands before the one
  // for worksites.
  const rule = RULES.find((candidate) => candidate.codes.some((code) => reported.has(code))) ?? GENERAL;
  // Copied field by field, so that the rule's list of codes stays out of the result and a caller
  // who changes the result does not change the shared rule.
  const { triageClass, severity, confidence, summary } = rule;
  return { triageClass, severity, confidence, summary };
}
