/*
 * Supplies the wording of the construction industry and lets `defineNiche` complete it once, when
 * the module loads. The result is also what `getNicheTerms` falls back to, so a change here
 * reaches companies whose industry is missing or unknown as well. The safety lists come from a
 * module of their own and are handed on as `ssm`.
 */
import { constructionSafety } from './constructionSafety';
import { defineNiche } from './defineNiche';

/**
 * Some words travel further than their place suggests: `project.siteActive` also describes the
 * projects entry of the navigation, `materials.stockAlert` becomes the alert `stockCritical`, and
 * `pontaj.todayLabel` the dashboard's `timeEntriesToday`. "Șef Proiect" is written twice, under
 * `workerRoles` and `systemRoleLabels`; `getRoleLabel` finds the first, so change both together.
 * The sentences of `workerApp` say "șantier" in their own right and do not follow `project`.
 * niche.test.ts expects `ssm` from this industry and from no other.
 */
export const CONSTRUCTII = defineNiche({
  niche: {
    id: 'constructii',
    label: 'Construcții',
    description: 'Managementul proiectelor și echipelor de construcții',
    icon: '🏗️',
  },
  nicheColor: '#F59E0B',
  emptyStateText: 'Nimeni pe proiect',
  worker: {
    singular: 'Muncitor',
    plural: 'Muncitori',
    addNew: 'Muncitor Nou',
    singularLower: 'muncitor',
  },
  roles: {
    supervisor: 'Supervizor',
  },
  workerRoles: {
    sef_santier: 'Șef Proiect',
    muncitor_calificat: 'Muncitor Calificat',
    muncitor_necalificat: 'Muncitor Necalificat',
    electrician: 'Electrician',
    instalator: 'Instalator',
    zugrav: 'Zugrav',
    faiantar: 'Faianțar',
  },
  systemRoleLabels: {
    manager: 'Manager',
    sef_santier: 'Șef Proiect',
    maistru: 'Maistru',
    gestionar: 'Gestionar',
  },
  project: {
    singular: 'Proiect',
    plural: 'Proiecte',
    site: 'Proiect',
    sitePlural: 'Proiecte',
    siteActive: 'Proiecte active',
  },
  materials: {
    singular: 'Material',
    plural: 'Materiale',
    navLabel: 'Materiale',
    description: 'Gestiune materiale',
    stockAlert: 'Stoc Critic',
  },
  equipment: {
    singular: 'Echipament',
    plural: 'Echipamente',
    navLabel: 'Echipamente',
    description: 'Utilaje și scule',
  },
  compliance: {
    description: 'SSM și documente',
    ssmLabel: 'SSM / Protecția Muncii',
    verificationTitle: 'Verificare Conformitate ITM',
  },
  certifications: {
    label: 'Certificări SSM',
    placeholder: 'SSM General, Lucru la înălțime',
  },
  pontaj: {
    checkInLabel: 'Începe tura',
    checkOutLabel: 'Termină tura',
    shiftLabel: 'Tură',
    todayLabel: 'Pontaje Azi',
  },
  documents: {
    attendanceRegister: 'Condică de Prezență',
    dailyRegister: 'Condică Zilnică',
    monthlySheet: 'Fișă de Pontaj Lunar',
    complianceReport: 'Raport Conformitate ITM',
  },
  alerts: {
    missingPontaj: 'Pontaj Lipsă',
    suspiciousPontaj: 'Pontaj Dubios',
  },
  nav: {
    workers: { description: 'Gestionare personal' },
    supervisor: { label: 'Supervizor', description: 'Management echipă' },
    pontaj: { description: 'Evidență ore lucrate' },
  },
  navGroups: {
    projects: 'Proiecte',
  },
  dashboard: {
    onSite: 'Pe Proiect',
    workPoints: 'Puncte Lucru',
    topWorkers: 'Top Muncitori',
    noSiteActive: 'Niciun proiect activ',
    workersLate: 'muncitori au întârziat',
    workersOver48h: 'muncitori peste 48h/săpt',
    workerNoGPS: 'muncitori fără',
  },
  onboarding: {
    sitesStep: 'Proiecte',
    sitesDescription: 'Adaugă locația GPS',
    workersDescription: 'Adaugă echipa',
  },
  workerApp: {
    selectSiteTitle: 'Alege șantierul',
    searchingSites: 'Caut șantierele din apropiere...',
    multipleSitesMatch: 'Ești lângă mai multe șantiere — alege unde lucrezi.',
    confirmSite: 'Confirmă șantierul',
    noSiteNearby: 'Nu ești lângă niciun șantier. Apropie-te și încearcă din nou.',
    onSite: 'Pe șantier',
    notOnSiteTitle: 'Nu ești pe șantier',
    moveCloser: 'Apropie-te de șantier ca să te pontezi.',
    workedElsewhere: 'Am lucrat pe alt șantier',
    leadWillBeNotified: 'Șeful de șantier va fi anunțat.',
  },
  ssm: constructionSafety,
});
