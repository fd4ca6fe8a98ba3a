/*
 * Holds the application's settings in one journal cell and derives the owner, the sites, the
 * lifecycle and the automatic mode from it at each read, so nothing derived can go stale. New
 * settings are merged over the held ones, and each merge raises the revision. The worker context
 * epoch rises only when company or worker changes. Automatic mode has its own switch outside the
 * merged settings, and both must agree before the core decides by itself.
 */
import type {
  AttendanceAutomationLifecycle,
  NativeRuntimeConfig,
  NativeTimingProfile,
  WorkSite,
  WorkSiteRole,
} from '@/platform/attendanceCore/attendanceCore.types';
import type { Cell, Journal } from './journal';

export type Timing = { [Name in keyof NativeTimingProfile]-?: number };

/** A work site with nothing left open. */
export interface Site {
  key: string;
  siteId: string;
  name: string;
  candidateId: string;
  role: WorkSiteRole;
  projectId: string;
  projectName: string;
  latitude: number;
  longitude: number;
  radius: number;
  polygon: { lat: number; lng: number }[] | null;
  priority: number;
}

export interface Owner {
  companyId: string;
  workerId: string;
  sessionGeneration: number | null;
}

export interface Configuration {
  config: NativeRuntimeConfig;
  timing: Timing;
  workSites: WorkSite[];
  /** Counts the accepted configurations. */
  revision: number;
  /** Counts the changes of the worker whom the core serves. */
  workerContextEpoch: number;
  automaticEnabled: boolean;
}

const DEFAULT_RADIUS_M = 300;
/**
 * Sorts a site without an assigned priority behind the others, so it is the first to fall away
 * when there are too many.
 */
const NO_PRIORITY = Number.MAX_SAFE_INTEGER;

const INITIAL: Configuration = {
  config: {},
  timing: {
    checkInDwellMs: 30_000,
    outsideConsecutiveThreshold: 2,
    outsideMinDurationMs: 60_000,
    siteSwitchCooldownMs: 90_000,
    postCheckoutConfirmationMs: 180_000,
  },
  workSites: [],
  revision: 0,
  workerContextEpoch: 0,
  automaticEnabled: false,
};

const TIMING_NAMES = Object.keys(INITIAL.timing) as (keyof Timing)[];

/**
 * Picks only finite numbers, so a missing, null or NaN value leaves the held timing alone. The
 * merge applies the top-level values first and the runtime profile second, so the profile wins
 * where both name the same timing.
 */
function timingIn(profile: NativeTimingProfile | null | undefined): Partial<Timing> {
  const given = TIMING_NAMES.filter((name) => Number.isFinite(profile?.[name]));
  return Object.fromEntries(given.map((name) => [name, profile![name]]));
}

/** Absent fields keep their value; the engine's reduced configuration would otherwise wipe the full one. */
export function applyConfiguration(
  held: Configuration,
  given: NativeRuntimeConfig,
  workSites: WorkSite[],
): Configuration {
  const { mode, automationLifecycle, ...fields } = given;
  const config: NativeRuntimeConfig = { ...held.config, ...fields };
  // A given 'native' does not replace the held mode; any other mode does.
  if (mode && mode !== 'native') config.mode = mode;
  // Undefined keeps the held lifecycle and null clears it, while an object overrides only the
  // fields that it names.
  if (automationLifecycle !== undefined) {
    config.automationLifecycle = automationLifecycle && {
      ...held.config.automationLifecycle,
      ...automationLifecycle,
    };
  }
  // The flag is read from the merged settings, so once given as true it holds until it is given
  // otherwise. Even then an empty list keeps the old sites only for the same worker: another
  // worker must not inherit them.
  const keepsSites = workSites.length === 0 && config.preserveSiteCache === true;
  const sameWorker = ownerKey(ownerOf(config)) === ownerKey(ownerOf(held.config));
  return {
    ...held,
    config,
    timing: { ...held.timing, ...timingIn(given), ...timingIn(given.runtimeProfile) },
    workSites: keepsSites && sameWorker ? held.workSites : workSites,
    revision: held.revision + 1,
    workerContextEpoch: sameWorker ? held.workerContextEpoch : held.workerContextEpoch + 1,
  };
}

/**
 * The fallback to the current worker applies only when the worker id is null or undefined. Without
 * both a worker and a company there is no owner, and automatic mode is off.
 */
export function ownerOf(config: NativeRuntimeConfig): Owner | null {
  const workerId = config.workerId ?? config.currentWorkerId;
  if (!workerId || !config.companyId) return null;
  return { companyId: config.companyId, workerId, sessionGeneration: config.sessionGeneration ?? null };
}

/**
 * The session generation is left out on purpose of the key: a new generation of the same worker
 * still finds the records kept under it.
 */
export function ownerKey(owner: Pick<Owner, 'companyId' | 'workerId'> | null): string {
  return owner ? `${owner.companyId}|${owner.workerId}` : '';
}

/**
 * Fills each gap once, so that later code needs no fallbacks. A radius of 0 becomes 300, a polygon
 * of two points becomes null because it encloses nothing, and an assigned priority of 0 is kept.
 */
export function toSite(site: WorkSite): Site {
  const candidateId = site.candidateId || site.id;
  const role = site.role ?? 'worksite';
  return {
    key: site.runtimeCandidateKey || `${candidateId}:${role}`,
    siteId: site.id,
    name: site.name,
    candidateId,
    role,
    projectId: site.targetProjectId || site.id,
    projectName: site.targetProjectName || site.name,
    latitude: site.latitude,
    longitude: site.longitude,
    radius: typeof site.radius === 'number' && site.radius > 0 ? site.radius : DEFAULT_RADIUS_M,
    polygon: site.polygon && site.polygon.length >= 3 ? site.polygon : null,
    priority: site.assignedPriority ?? NO_PRIORITY,
  };
}

/** What the application has told the core, and what follows from it. */
export class HeldConfiguration {
  private readonly kept: Cell<Configuration>;

  constructor(journal: Journal) {
    this.kept = journal.cell('configuration', INITIAL);
  }

  get value(): Configuration {
    return this.kept.get();
  }

  configure(config: NativeRuntimeConfig, workSites: WorkSite[]): void {
    this.kept.set(applyConfiguration(this.value, config, workSites));
  }

  setAutomaticEnabled(automaticEnabled: boolean): void {
    this.kept.change({ automaticEnabled });
  }

  /** Whoever starts to work again has ended their stop, before the application says so. */
  clearDutyStop(): void {
    const { config } = this.value;
    if (config.privacyDutyStop) this.kept.change({ config: { ...config, privacyDutyStop: null } });
  }

  get owner(): Owner | null {
    return ownerOf(this.value.config);
  }

  /**
   * Sites without finite coordinates are dropped here, though they stay in the held configuration.
   */
  get sites(): Site[] {
    return this.value.workSites
      .filter(({ latitude, longitude }) => Number.isFinite(latitude) && Number.isFinite(longitude))
      .map(toSite);
  }

  get lifecycle(): AttendanceAutomationLifecycle & { kind: string } {
    const { automationLifecycle } = this.value.config;
    return { ...automationLifecycle, kind: automationLifecycle?.kind || 'site_exit_grace' };
  }

  get hasConsent(): boolean {
    const { consentEnabled, trackingConsent } = this.value.config;
    return consentEnabled === true && trackingConsent === true;
  }

  /** Whether the core may decide check-ins and check-outs by itself. */
  get isAutomatic(): boolean {
    const { config, automaticEnabled } = this.value;
    return (
      automaticEnabled &&
      config.autoEnabled === true &&
      config.mode !== 'manual' &&
      this.lifecycle.kind !== 'manual_only' &&
      this.hasConsent &&
      this.owner !== null
    );
  }
}
