import type { WorkSite } from '#platform/attendanceCore';
import { buildWorkSitesFromProjects, countProjectsMissingGeometry } from '@/services/attendanceCore/projectWorkSites';
import type { AutomationLifecycle } from '@/services/attendanceMode/pontajConfigBuilder';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import type { PlainRecord } from '@/utils/plainData';
import {
  buildWorkSitesFromRuntimeSiteSnapshot,
  hasWorksiteCoverage,
  mergeRuntimeAndSupplementalWorkSites,
} from '../runtimeWorkSites';
import type { AssignmentScope } from './assignmentScope';
import type { TrackingOwner } from './owner';
import {
  cachedSites,
  isLocated,
  readGeofencedScope,
  readStoredProjects,
  type SiteMemory,
  siteOfStoredProject,
  storedProjectId,
} from './storedSites';
import type { NativeShadow, ScopeLabels } from './types';

export interface WorkSiteScope extends ScopeLabels {
  sites: WorkSite[];
}

export interface ScopeRequest {
  owner: TrackingOwner;
  assignment: AssignmentScope;
  siteSnapshot: WorkSite[] | null;
  lifecycle: AutomationLifecycle | null;
  nativeHealth: NativeShadow['health'];
}

const IDS = ['id', 'candidateId', 'targetProjectId'] as const;
const idsOf = (site: WorkSite) => IDS.flatMap((name) => site[name]?.trim() || []);

/** Which places are to be watched for the worker: the published ones first, then whatever else is known of his work. */
export async function buildWorkSiteScope(request: ScopeRequest, memory: SiteMemory): Promise<WorkSiteScope> {
  return new ScopeBuilder(request, memory).build();
}

class ScopeBuilder {
  private readonly isLoading: boolean;
  private readonly scope: WorkSiteScope;

  constructor(
    private readonly request: ScopeRequest,
    private readonly memory: SiteMemory,
  ) {
    const { owner, assignment, nativeHealth } = request;
    this.isLoading = assignment.status === 'loading';
    this.scope = {
      sites: [],
      scopeTruth: this.isLoading ? 'loading_without_local_scope' : 'hydrated_ready',
      scopeSource: 'none',
      scopeMismatch: false,
      confirmedEmptySource: null,
      localGeofencedScopeCount: 0,
      projectsMissingGeometryCount: countProjectsMissingGeometry(assignment.projects, owner.workerId ?? undefined),
      nativeSiteCacheCount: nativeHealth?.worksitesLoaded?.count ?? 0,
      nativeArmedGeofenceCount: nativeHealth?.armedGeofenceCount ?? 0,
    };
  }

  async build(): Promise<WorkSiteScope> {
    const { owner, assignment } = this.request;
    this.takeAssignedSites();
    if (assignment.isConfirmedEmpty) {
      await this.confirmEmpty();
    } else {
      if (!this.isCovered) await this.takeCachedSites();
      // Nothing that the phone has stored beside it may keep the worker from being recorded.
      if (owner.companyId) await this.takeStoredProjects(owner.companyId).catch(() => undefined);
    }
    if ((assignment.isConfirmedEmpty || !owner.companyId) && this.scope.sites.length > 0) this.remember();
    this.bridgeLoading();
    return this.scope;
  }

  private get isCovered(): boolean {
    return hasWorksiteCoverage(this.scope.sites);
  }

  private merge(supplementalProjectSites: WorkSite[]): WorkSite[] {
    const { siteSnapshot: runtimeSiteSnapshot, lifecycle: automationLifecycle } = this.request;
    return mergeRuntimeAndSupplementalWorkSites({ runtimeSiteSnapshot, supplementalProjectSites, automationLifecycle });
  }

  private take(sites: WorkSite[], scopeSource: ScopeLabels['scopeSource']): void {
    const scopeTruth = this.isLoading ? 'loading_with_local_scope' : 'hydrated_ready';
    Object.assign(this.scope, { sites, scopeSource, scopeTruth });
  }

  private remember(): void {
    this.memory.hold(this.request.owner, this.scope.sites);
    cachedSites.write(this.request.owner, this.scope.sites);
  }

  private takeAssignedSites(): void {
    const { owner, assignment, siteSnapshot, lifecycle } = this.request;
    const published = buildWorkSitesFromRuntimeSiteSnapshot(siteSnapshot);
    const sites = this.merge(buildWorkSitesFromProjects(assignment.projects, owner.workerId ?? undefined));
    if (sites.length === 0) return;
    const isAssigned = !assignment.isAllProjectsFallback && assignment.projects.length > 0;
    this.take(sites, this.isLoading ? 'assigned_projects_loading' : isAssigned ? 'assigned_projects' : 'all_projects');
    if (published.length === 0 || hasWorksiteCoverage(published) || !this.isCovered) return;
    this.take(sites, 'assigned_projects');
    this.report('runtime_site_snapshot_supplemented_worksite', {
      runtimeSnapshotCount: published.length,
      mergedSiteCount: sites.length,
      targetProjectId: lifecycle?.targetProjectId ?? null,
    });
  }

  private async confirmEmpty(): Promise<void> {
    const { owner, assignment } = this.request;
    this.memory.release();
    await cachedSites.remove(owner);
    this.markEmpty('assignment_scope');
    const metadata = { source: 'strict_assignment_scope', assignmentScopeCount: assignment.count };
    this.report('assignment_scope_confirmed_empty', metadata, 'no_worksites');
  }

  private markEmpty(confirmedEmptySource: ScopeLabels['confirmedEmptySource']): void {
    Object.assign(this.scope, {
      scopeTruth: 'confirmed_empty',
      scopeSource: 'confirmed_empty',
      confirmedEmptySource,
    });
  }

  private async takeCachedSites(): Promise<void> {
    const { owner } = this.request;
    const cached = await cachedSites.read(owner);
    if (cached.length === 0) return;
    this.take(this.merge(cached), 'cached_worksites');
    this.memory.hold(owner, cached);
  }

  private async takeStoredProjects(companyId: string): Promise<void> {
    const { owner, assignment } = this.request;
    const projects = await readStoredProjects(companyId);
    const scopedIds = await readGeofencedScope(owner.workerId);
    const isInScope = scopedIds.length > 0 ? (id: string) => scopedIds.includes(id) : () => !assignment.isStrict;
    const candidates = projects.filter(
      (project) => project.geofence_enabled !== 0 && isInScope(String(storedProjectId(project))),
    );
    const sites = candidates.filter(isLocated).map(siteOfStoredProject);
    const unlocated = candidates.length - sites.length;
    this.scope.localGeofencedScopeCount = sites.length;
    this.scope.projectsMissingGeometryCount = Math.max(this.scope.projectsMissingGeometryCount, unlocated);

    if (sites.length > 0) this.supplement(sites, scopedIds.length > 0);
    else if (this.isCovered || this.isLoading) return;
    else if (unlocated > 0) this.markEmpty('missing_geometry');
    else if (scopedIds.length > 0) this.markEmpty('runtime_sites');
  }

  private supplement(stored: WorkSite[], isScoped: boolean): void {
    const present = this.scope.sites;
    const { isCovered } = this;
    const knownIds = new Set(present.flatMap(idsOf));
    const added = isCovered ? stored.filter((site) => !idsOf(site).some((id) => knownIds.has(id))) : stored;
    if (added.length === 0) {
      if (present.length > 0) this.remember();
      return;
    }
    const source = isScoped ? 'offline_db_scoped' : 'offline_db_company';
    this.take(
      this.merge(isCovered ? [...present, ...added] : added),
      isCovered && isScoped ? 'offline_db_scoped_supplement' : source,
    );
    cachedSites.write(this.request.owner, this.scope.sites);
  }

  /** While the server has not said where the worker is assigned, an empty list means that nothing is known yet. */
  private bridgeLoading(): void {
    const { scope, memory } = this;
    const { owner, assignment } = this.request;
    if (scope.sites.length > 0) {
      this.take(scope.sites, scope.scopeSource);
      memory.hold(owner, scope.sites);
      return;
    }
    if (!this.isLoading) return;
    const held = memory.recall(owner);
    if (held.length > 0) {
      this.take(held, 'preserved_memory');
      const metadata = { source: 'memory', preservedSitesCount: held.length };
      this.report('assignment_scope_loading_preserved_sites', metadata);
      return;
    }

    const { localGeofencedScopeCount, nativeSiteCacheCount, nativeArmedGeofenceCount } = scope;
    const isWatching = nativeSiteCacheCount > 0 || nativeArmedGeofenceCount > 0;
    if (isWatching || localGeofencedScopeCount > 0) {
      scope.scopeTruth = 'mismatch_native_vs_js';
      scope.scopeMismatch = true;
      if (isWatching) scope.scopeSource = 'native_shadow_only';
      this.report('assignment_scope_runtime_mismatch_detected', {
        assignmentScopeStatus: assignment.status,
        runtimeSitesCount: 0,
        localGeofencedScopeCount,
        nativeSiteCacheCount,
        nativeArmedGeofenceCount,
        scopeSource: scope.scopeSource,
      });
    }
    const metadata = { source: 'no_stable_sites_available', preservedSitesCount: 0 };
    this.report('assignment_scope_loading_skipped_empty_reset', metadata);
  }

  private report(stage: string, metadata: PlainRecord, errorCode?: string): void {
    const { companyId, workerId } = this.request.owner;
    criticalOperationTelemetryService
      .captureEvent({
        operationType: 'location_fix',
        mutation: 'useSeamlessTracking.initialize',
        stage,
        outcome: 'info',
        errorCode,
        workerId,
        companyId,
        metadata,
      })
      .catch(() => undefined);
  }
}
