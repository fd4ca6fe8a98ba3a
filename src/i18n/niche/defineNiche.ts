/**
 * Turns the words that one industry writes down into the full set of terms. `NicheWords` is the
 * input and demands every word except `ssm`; `defineNiche` copies it, then adds or replaces the
 * entries that follow from others. The shape of the result is not declared separately:
 * `NicheTerms` is read off the function, so an entry added to its return value reaches every user
 * of the type. Nothing is checked at run time; the compiler alone enforces completeness.
 */
export type NicheId = 'constructii' | 'administrativ' | 'restaurante' | 'pensiuni' | 'curatatorie';

/** The same codes in every industry; each names its own positions with them. */
const WORKER_ROLES = [
  'sef_santier',
  'muncitor_calificat',
  'muncitor_necalificat',
  'electrician',
  'instalator',
  'zugrav',
  'faiantar',
] as const;

/**
 * Each name becomes a required text, so an industry that leaves one out does not compile.
 */
type Words<Names extends string> = Readonly<Record<Names, string>>;
type Choices = readonly { readonly value: string; readonly label: string }[];

/** What an industry calls things. All other words follow from these. */
interface NicheWords {
  niche: Words<'label' | 'description' | 'icon'> & { id: NicheId };
  nicheColor: string;
  emptyStateText: string;
  worker: Words<'singular' | 'plural' | 'addNew' | 'singularLower'>;
  roles: Words<'supervisor'>;
  /**
   * Tied to `WORKER_ROLES`: a code added there must be named by every industry before the program
   * compiles again.
   */
  workerRoles: Words<(typeof WORKER_ROLES)[number]>;
  /**
   * Half of the eight system roles. `defineNiche` writes admin, contabil and client itself and
   * takes muncitor from `worker.singular`.
   */
  systemRoleLabels: Words<'manager' | 'sef_santier' | 'maistru' | 'gestionar'>;
  project: Words<'singular' | 'plural' | 'site' | 'sitePlural' | 'siteActive'>;
  materials: Words<'singular' | 'plural' | 'navLabel' | 'description' | 'stockAlert'>;
  equipment: Words<'singular' | 'plural' | 'navLabel' | 'description'>;
  compliance: Words<'description' | 'ssmLabel' | 'verificationTitle'>;
  certifications: Words<'label' | 'placeholder'>;
  pontaj: Words<'checkInLabel' | 'checkOutLabel' | 'shiftLabel' | 'todayLabel'>;
  documents: Words<'attendanceRegister' | 'dailyRegister' | 'monthlySheet' | 'complianceReport'>;
  alerts: Words<'missingPontaj' | 'suspiciousPontaj'>;
  /**
   * The navigation entries for projects, materials, equipment and compliance are not asked for,
   * since they are built from the words of those groups.
   */
  nav: {
    workers: Words<'description'>;
    supervisor: Words<'label' | 'description'>;
    pontaj: Words<'description'>;
  };
  navGroups: Words<'projects'>;
  dashboard: Words<
    'onSite' | 'workPoints' | 'topWorkers' | 'noSiteActive' | 'workersLate' | 'workersOver48h' | 'workerNoGPS'
  >;
  onboarding: Words<'sitesStep' | 'sitesDescription' | 'workersDescription'>;
  workerApp: Words<
    | 'selectSiteTitle'
    | 'searchingSites'
    | 'multipleSitesMatch'
    | 'confirmSite'
    | 'noSiteNearby'
    | 'onSite'
    | 'notOnSiteTitle'
    | 'moveCloser'
    | 'workedElsewhere'
    | 'leadWillBeNotified'
  >;
  /** Safety at work, where the law asks for it. */
  ssm?: Readonly<Record<'trainingTypes' | 'eipTypes' | 'hazardTypes', Choices>>;
}

export type NicheTerms = ReturnType<typeof defineNiche>;

export function defineNiche(words: NicheWords) {
  const { worker, workerRoles, systemRoleLabels, project, materials, equipment, pontaj } = words;
  // Kept apart because the result needs it twice: whole, and as the source of `nav.compliance`.
  const compliance = { label: 'Conformitate', ...words.compliance };
  // The order matters. `...words` comes first, and an entry after it replaces the one of the same
  // name whole, so `alerts`, `dashboard` and the like spread their own words again to keep them.
  // `workerRoles` changes shape on the way, from a record to a list in the order of
  // `WORKER_ROLES`; `roles` therefore reads its labels from the record taken out above. `ssm`
  // passes through untouched and stays absent where an industry gives none.
  return {
    ...words,
    roles: {
      teamLeader: workerRoles.sef_santier,
      supervisor: words.roles.supervisor,
      worker: workerRoles.muncitor_calificat,
      workerUnskilled: workerRoles.muncitor_necalificat,
    },
    workerRoles: WORKER_ROLES.map((value) => ({ value, label: workerRoles[value] })),
    systemRoleLabels: {
      admin: 'Administrator',
      manager: systemRoleLabels.manager,
      sef_santier: systemRoleLabels.sef_santier,
      maistru: systemRoleLabels.maistru,
      muncitor: worker.singular,
      contabil: 'Contabil',
      gestionar: systemRoleLabels.gestionar,
      client: 'Client',
    },
    compliance,
    alerts: { stockCritical: materials.stockAlert, ...words.alerts },
    nav: {
      workers: { label: worker.plural, ...words.nav.workers },
      projects: { label: project.plural, description: project.siteActive },
      supervisor: words.nav.supervisor,
      materials: { label: materials.navLabel, description: materials.description },
      equipment: { label: equipment.navLabel, description: equipment.description },
      compliance: { label: compliance.label, description: compliance.description },
      pontaj: { label: 'Pontaj', ...words.nav.pontaj },
    },
    dashboard: {
      activeNow: 'Activi Acum',
      timeEntriesToday: pontaj.todayLabel,
      siteColumn: project.site,
      ...words.dashboard,
    },
    onboarding: { workersStep: worker.plural, ...words.onboarding },
    workerApp: { offSite: 'În afara zonei', whereDidYouWork: 'Unde ai lucrat?', ...words.workerApp },
  };
}
