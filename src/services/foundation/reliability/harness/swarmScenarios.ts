/**
 * Builds the fixed catalogue of test scenarios once, when the module loads, from two tables keyed
 * by category: BASES holds what the scenarios of a category share, DEFINITIONS the title and the
 * exceptions of each one. buildCatalogue walks the categories in the order of this tuple,
 * buildScenario merges each definition with its base, and the count is checked before the list is
 * exported. Ids come from a definition's place in its list, so that order is part of the data: a
 * new scenario belongs at the end of its category, or the ids behind it shift.
 */
export const SWARM_CATEGORIES = ['GEO', 'OFF', 'TIME', 'SENS', 'STAB', 'SEC'] as const;
/**
 * Derived from the tuple, so a category added there fails to compile until BASES and DEFINITIONS
 * have an entry for it; their Record types demand one key per category.
 */
export type SwarmCategory = (typeof SWARM_CATEGORIES)[number];

/**
 * What buildScenario copies into each scenario of a category, so a change here reaches all of
 * them: one more OFF invariant would show up in 18 scenarios.
 */
interface CategoryBase {
  /**
   * buildScenario appends one more line with the scenario's title, so GEO-001 has four
   * preconditions, from the three in its base.
   */
  preconditions: readonly string[];
  /**
   * Typed as plain strings, so the spelling has to be matched by hand with the codes that the
   * synthetic models report, as with INV_DATA_LOSS in the OFF model.
   */
  invariants: readonly string[];
  /**
   * Default for the category. With the two definitions that override it, 56 of the 72 scenarios
   * are critical: 54 from GEO, OFF and TIME, plus STAB-001 and SEC-001.
   */
  critical: boolean;
}

interface ScenarioDefinition {
  /**
   * Goes into the last precondition, the second step and the first expectation as well, so
   * rewording it changes four fields of the scenario.
   */
  title: string;
  /**
   * Wins over the category's value when set, even as false, because only null or undefined falls
   * through the ??.
   */
  critical?: boolean;
  /** Beside those of its category. */
  invariants?: readonly string[];
}

/**
 * Has to move together with DEFINITIONS: 18 GEO, 18 OFF, 18 TIME, 10 SENS, 5 STAB and 3 SEC make
 * 72. A definition dropped or added by accident then stops the load instead of shifting ids
 * unseen.
 */
const SCENARIO_COUNT = 72;

const BASES: Readonly<Record<SwarmCategory, CategoryBase>> = {
  GEO: {
    preconditions: [
      'Muncitorul este autentificat, cu un singur cont activ.',
      'Geofence-urile sunt sincronizate local din backend.',
      'Colectarea locatiei ruleaza cu timestamp-uri monotone.',
    ],
    invariants: ['INV_SINGLE_ACTIVE_SESSION', 'INV_DUPLICATE_ENTRY', 'INV_GEOFENCE_TRANSITION_CORRECT'],
    critical: true,
  },
  OFF: {
    preconditions: [
      'Coada offline este initializata si persistata.',
      'Operatiile de check-in si check-out au idempotency key.',
      'Sync-ul push si pull este disponibil la reconectare.',
    ],
    invariants: ['INV_DATA_LOSS', 'INV_DUPLICATE_ENTRY', 'INV_QUEUE_INTEGRITY', 'INV_IDEMPOTENCY_PRESERVED'],
    critical: true,
  },
  TIME: {
    preconditions: [
      'Setarile firmei pentru overtime, rotunjire si pauze sunt configurate.',
      'Fusul orar legal este Europe/Bucharest.',
      'Regulile de payroll si export din backend sunt active.',
    ],
    invariants: ['INV_WRONG_OVERTIME', 'INV_PAYROLL_MISMATCH'],
    critical: true,
  },
  SENS: {
    preconditions: [
      'Pipeline-ul de senzori ruleaza (GPS cu fallback pe miscare).',
      'Persistenta locala a telemetriei este activa.',
      'Sync-ul telemetriei catre backend este disponibil.',
    ],
    invariants: ['INV_SENSOR_PIPELINE_STABLE', 'INV_TELEMETRY_ORDER'],
    critical: false,
  },
  STAB: {
    preconditions: [
      'Aplicatia ruleaza un build intern de debug, cu loguri extinse.',
      'Caile de recuperare la pornire si la stocare sunt active.',
      'Monitorizarea de crash-uri si avertismente este activa.',
    ],
    invariants: ['INV_UNJUSTIFIED_CRASH', 'INV_DATA_LOSS'],
    critical: false,
  },
  SEC: {
    preconditions: [
      'Identitatea muncitorului este validata de server.',
      'Scope-ul companiei (tenant) se aplica fiecarui query.',
      'Fluxul de invitatie este activ, cu token semnat.',
    ],
    invariants: ['INV_CROSS_TENANT_ISOLATION', 'INV_INVITE_RELOGIN_SAFE'],
    critical: false,
  },
};

/** The models of the synthetic batch read the hours and the overtime out of these titles. */
const DEFINITIONS: Readonly<Record<SwarmCategory, readonly ScenarioDefinition[]>> = {
  GEO: [
    { title: 'Enter intr-un singur santier, dwell complet, auto check-in exact o data.' },
    { title: 'Exit din santier, grace period complet, auto check-out exact o data.' },
    { title: 'Re-entry in grace period, anulare auto check-out.' },
    { title: 'A->B cu geofence overlap, tranzitie corecta fara dubluri.' },
    { title: 'A->B->A in 90s, cooldown anti-oscilatie functional.' },
    { title: 'A->B->C in sub 3 minute, fara session ghost.' },
    { title: 'Ping-pong pe marginea geofence (20 cicluri), fara false exits.' },
    { title: 'Intrare cu acuratete GPS slaba (>100m), fara check-in fals.' },
    { title: 'Wi-Fi fallback aproape de santier, comportament determinist.' },
    { title: 'Start app in interiorul geofence (cold start), detectare corecta.' },
    { title: 'Start app in exterior, intrare dupa 30s, check-in corect.' },
    { title: 'Doua santiere apropiate cu raze egale, ranking stabil.' },
    { title: 'Geofence polygon + fallback cerc, selectie fara flip.' },
    { title: 'Geofence update din server in timpul sesiunii active.' },
    { title: 'Santier sters din backend cu sesiune activa.' },
    { title: 'Reboot telefon in timpul pending exit.' },
    { title: 'App force-stop inainte de dwell expiry.' },
    { title: 'Notificare geofence transition confirm/cancel cu rezultat corect.' },
  ],
  OFF: [
    { title: 'Check-in offline, reconnect, sync o singura data.' },
    { title: 'Check-in + check-out offline, sync in ordinea corecta create->update.' },
    { title: 'Check-in la A offline, mutare la B offline, reconnect, reconciliere corecta.' },
    { title: 'Mutare A->B->C offline complet, apoi reconnect.' },
    { title: 'Offline 8 ore, acumulare coada, fara pierdere date critice.' },
    { title: 'Offline + app kill + relaunch + checkout offline.' },
    { title: 'Online/offline toggling rapid (10 switch-uri), fara duplicate.' },
    { title: 'Retry la timeout, idempotency key verificata end-to-end.' },
    { title: 'Retry la HTTP 500, fara inregistrari duble.' },
    { title: '401 session expired in sync, queue pastrata, replay dupa re-login.' },
    { title: 'Queue near max limit, itemele critice pastrate.' },
    { title: 'Queue trim policy pentru non-critice sub presiune mare.' },
    { title: 'Location samples peste cap, policy FIFO validata.' },
    { title: 'Activity segments dedup prin mobileRecordId.' },
    { title: 'Push sync urmat de pull, fara overwrite la modificari locale nesyncuite.' },
    { title: 'Pull stale data vs local newer data, merge deterministic.' },
    { title: 'Offline pe schimb peste miezul noptii, sync fara split gresit.' },
    { title: 'OTA update in timp ce exista coada offline pending.' },
  ],
  TIME: [
    { title: 'Shift 9h59m, fara overtime_daily.' },
    { title: 'Shift 10h01m, overtime_daily declansat corect.' },
    { title: 'Weekly 47.9h, fara overtime_weekly.' },
    { title: 'Weekly 48.1h, overtime_weekly corect.' },
    { title: 'Daily + weekly overtime simultan, fara conflict de alerte.' },
    { title: 'Rounding nearest (5/15/30 min), rezultat corect.' },
    { title: 'Rounding up/down, diferente conforme setarilor firmei.' },
    { title: 'Auto-break activat la prag, deductie corecta.' },
    { title: 'Auto-break sub prag, fara deductie.' },
    { title: 'Night hours 22:00-06:00, calcul corect peste midnight.' },
    { title: 'Midnight crossing 23:50-00:20, fara corupere date.', invariants: ['INV_DATA_LOSS'] },
    { title: 'DST forward (ora sarita), hoursWorked corect.' },
    { title: 'DST backward (ora repetata), hoursWorked corect.' },
    { title: 'Dispute-adjusted hours pastrate la checkout recalculat.' },
    { title: 'Multiple edit-uri manuale pe entry, audit trail complet.' },
    { title: 'Export payroll vs sum entries (hours/overtime/night) = identic.' },
    { title: 'Part-time daily/weekly violations marcate corect.' },
    {
      title: 'Worker cu doua device-uri simultan, o singura sesiune activa.',
      invariants: ['INV_SINGLE_ACTIVE_SESSION'],
    },
  ],
  SENS: [
    { title: 'Stationary sampling + downsample transmisie (1/3, 1/6) conform profil.' },
    { title: 'Moving sampling high-frequency (target 10s) fara gap-uri lungi.' },
    { title: 'Lipsa pedometer permission, fallback fara crash.' },
    { title: 'Lipsa accelerometer/barometer pe device, fallback fara crash.' },
    { title: 'hasGps=false samples persistate si syncuite corect.' },
    { title: 'Device motion spikes, fara false moving persistent.' },
    { title: 'Payload mare de telemetrie, fara depasire limits.' },
    { title: 'Timestamp skew intre senzori si GPS, ordonare robusta.' },
    { title: 'Inferenta activitate in overlap de semnale (walking/tool/stationary).' },
    { title: 'Restart colectare senzori dupa app relaunch.' },
  ],
  STAB: [
    { title: 'Rapid tab switching 100x fara crash.', critical: true },
    { title: 'Background 12h cu tracking activ, fara leak major.' },
    { title: 'Corupere local storage simulata, recovery path functional.' },
    { title: 'Migrare schema cu coada nesyncuita, fara pierdere.' },
    { title: 'Cold start cu date locale mari (stress), timp acceptabil.' },
  ],
  SEC: [
    { title: 'Cross-tenant guard: worker din alta companie respins.', critical: true },
    { title: 'Refolosire token invitatie activat, comportament corect de re-login.' },
    { title: 'Link invite -> download -> login flow complet, fara rupturi.' },
  ],
};

/**
 * Follows the object that buildScenario returns, so a field added there becomes part of the type
 * without a second declaration.
 */
export type SwarmScenario = ReturnType<typeof buildScenario>;

function buildScenario(category: SwarmCategory, definition: ScenarioDefinition, position: number) {
  const base = BASES[category];
  const { title } = definition;
  // The id is one-based and padded to three digits: position 11 in GEO gives GEO-012, which the
  // GEO model singles out by that ending. Invariants pass through a Set, the category's first, so
  // a code named in both places appears once; TIME-011 ends up with INV_WRONG_OVERTIME,
  // INV_PAYROLL_MISMATCH and INV_DATA_LOSS.
  return {
    id: `${category}-${String(position + 1).padStart(3, '0')}`,
    category,
    title,
    critical: definition.critical ?? base.critical,
    preconditions: [...base.preconditions, `Scenariul tinta: ${title}`],
    steps: [
      'Pregateste mediul conform preconditiilor si salveaza seed-ul rularii.',
      `Executa pasii operationali ai scenariului: ${title}`,
      'Colecteaza loguri, payload-uri si trace-uri de evenimente pentru verdict.',
    ],
    expected: [`Obiectivul este atins: ${title}`, 'Niciun invariant asociat scenariului nu este incalcat.'],
    invariants: [...new Set([...base.invariants, ...(definition.invariants ?? [])])],
  };
}

function buildCatalogue(): SwarmScenario[] {
  // flatMap keeps the order of the tuple and of each list, so the catalogue runs from GEO-001 to
  // SEC-003. The index restarts at zero in each category, and so do the ids.
  const scenarios = SWARM_CATEGORIES.flatMap((category) =>
    DEFINITIONS[category].map((definition, position) => buildScenario(category, definition, position)),
  );
  // Thrown while the module is being imported, so a wrong count fails each importer at once rather
  // than in a later run.
  if (scenarios.length !== SCENARIO_COUNT) {
    throw new Error(`Expected ${SCENARIO_COUNT} scenarios, got ${scenarios.length}`);
  }
  return scenarios;
}

/**
 * Has to stay below BASES, DEFINITIONS and SCENARIO_COUNT: the call runs right here, and reading a
 * const before its own line has run throws a ReferenceError. The readonly type binds the compiler
 * only; importers share this one array, and it is not frozen.
 */
export const EXTENDED_SWARM_SCENARIOS: readonly SwarmScenario[] = buildCatalogue();
