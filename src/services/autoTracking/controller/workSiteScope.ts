/*
 * Works out the list of work sites for one worker together with labels that say where it came
 * from. Sites from the assignment and the published snapshot are taken first, then the stored ones
 * of the last answer if the office has not answered, and after that the labels for an empty result
 * are settled. All steps write to one scope object, so their order matters: later steps overwrite
 * the source and truth set by earlier ones. An answered result is stored for the next start, and
 * notable turns are reported to telemetry without waiting.
 */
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
import { isLocated, keepLastSites, readGeofencedScope, readLastSites, readStoredProjects } from './storedSites';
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

/**
 * Which places are to be watched for the worker: the published ones, and the projects of which the office has told. Until it
 * has answered, also after a start without a network, those of its last answer stand.
 */
export async function buildWorkSiteScope(request: ScopeRequest): Promise<WorkSiteScope> {
  return new ScopeBuilder(request).build();
}

/**
 * Holds the scope while it is being put together; one instance serves one request, since build
 * changes the object that it returns.
 */
class ScopeBuilder {
  private readonly isLoading: boolean;
  private readonly scope: WorkSiteScope;

  constructor(private readonly request: ScopeRequest) {
    const { owner, assignment, nativeHealth } = request;
    // Loading is about the status, while isAnswered decides separately whether stored sites are
    // read and written.
    this.isLoading = assignment.status === 'loading';
    // Starts as if no site were found. Without a health snapshot the native counts are 0, which
    // later reads as a core that watches nothing.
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
    // Has to come before the final write, which replaces the stored list; while unanswered, that
    // list is read and left untouched.
    if (!assignment.isAnswered) await this.takeLastSites();
    if (assignment.isConfirmedEmpty) this.confirmEmpty();
    // Nothing that the phone has stored may keep the worker from being recorded.
    else if (owner.companyId) await this.countStoredProjects(owner.companyId).catch(() => undefined);
    const { sites, scopeSource } = this.scope;
    // Taking the same sites again sets scopeTruth anew, because the steps above may have marked
    // the scope empty although there are sites. With a confirmed empty assignment and one
    // published place, confirmed_empty becomes hydrated_ready; scopeSource and
    // confirmedEmptySource stay.
    if (sites.length > 0) this.take(sites, scopeSource);
    else if (this.isLoading) this.tellWhatCoreWatches();
    // An empty list is passed on too, as it clears what was stored. The owner is asked here, after
    // the awaited reads, because he may have signed out meanwhile.
    if (assignment.isAnswered && owner.isCurrent()) await keepLastSites(owner, sites);
    return this.scope;
  }

  private get isCovered(): boolean {
    return hasWorksiteCoverage(this.scope.sites);
  }

  /**
   * Published places come first and keep their role. Beside them, a project site that matches none
   * is dropped if the lifecycle names another target project; without published places all project
   * sites pass.
   */
  private merge(supplementalProjectSites: WorkSite[]): WorkSite[] {
    const { siteSnapshot: runtimeSiteSnapshot, lifecycle: automationLifecycle } = this.request;
    return mergeRuntimeAndSupplementalWorkSites({ runtimeSiteSnapshot, supplementalProjectSites, automationLifecycle });
  }

  /**
   * Sites, source and truth change together, so a non-empty list does not keep a truth meant for
   * an empty one.
   */
  private take(sites: WorkSite[], scopeSource: ScopeLabels['scopeSource']): void {
    const scopeTruth = this.isLoading ? 'loading_with_local_scope' : 'hydrated_ready';
    Object.assign(this.scope, { sites, scopeSource, scopeTruth });
  }

  private takeAssignedSites(): void {
    const { owner, assignment, siteSnapshot, lifecycle } = this.request;
    const published = buildWorkSitesFromRuntimeSiteSnapshot(siteSnapshot);
    const sites = this.merge(buildWorkSitesFromProjects(assignment.projects, owner.workerId ?? undefined));
    if (sites.length === 0) return;
    // An empty project list or the fallback to all projects is labelled all_projects, unless the
    // scope is still loading.
    const isAssigned = !assignment.isAllProjectsFallback && assignment.projects.length > 0;
    this.take(sites, this.isLoading ? 'assigned_projects_loading' : isAssigned ? 'assigned_projects' : 'all_projects');
    // Goes on only if the published places had no worksite and the projects supplied one. For
    // example, a single boundary_start and one project site give 2 merged sites from 1 published,
    // which is reported and labelled assigned_projects, even while loading.
    if (published.length === 0 || hasWorksiteCoverage(published) || !this.isCovered) return;
    this.take(sites, 'assigned_projects');
    this.report('runtime_site_snapshot_supplemented_worksite', {
      runtimeSnapshotCount: published.length,
      mergedSiteCount: sites.length,
      targetProjectId: lifecycle?.targetProjectId ?? null,
    });
  }

  private confirmEmpty(): void {
    this.markEmpty('assignment_scope');
    const metadata = { source: 'strict_assignment_scope', assignmentScopeCount: this.request.assignment.count };
    this.report('assignment_scope_confirmed_empty', metadata, 'no_worksites');
  }

  /**
   * Leaves the sites alone; if there are some, build corrects the truth afterwards.
   */
  private markEmpty(confirmedEmptySource: ScopeLabels['confirmedEmptySource']): void {
    Object.assign(this.scope, {
      scopeTruth: 'confirmed_empty',
      scopeSource: 'confirmed_empty',
      confirmedEmptySource,
    });
  }

  private async takeLastSites(): Promise<void> {
    const last = await readLastSites(this.request.owner);
    if (last.length === 0) return;
    // The result replaces the sites taken before; the published ones return through the merge, so
    // a place published since the last answer is included.
    this.take(this.merge(last), 'cached_worksites');
    const metadata = { source: 'storage', preservedSitesCount: last.length };
    this.report('assignment_scope_loading_preserved_sites', metadata);
  }

  /** They tell why there may be nothing to watch. */
  private async countStoredProjects(companyId: string): Promise<void> {
    const { owner, assignment } = this.request;
    const projects = await readStoredProjects(companyId);
    const scopedIds = await readGeofencedScope(owner.workerId);
    // A stored scope decides by id. Without one, each project counts if the assignment is not
    // strict, and none if it is.
    const isInScope = scopedIds.length > 0 ? (id: string) => scopedIds.includes(id) : () => !assignment.isStrict;
    const candidates = projects.filter(
      (project) => project.geofence_enabled !== 0 && isInScope(String(project.convex_id ?? project.id)),
    );
    const located = candidates.filter(isLocated).length;
    const unlocated = candidates.length - located;
    this.scope.localGeofencedScopeCount = located;
    // Takes the larger count instead of the sum, since the same project may be missing its
    // geometry in both lists.
    this.scope.projectsMissingGeometryCount = Math.max(this.scope.projectsMissingGeometryCount, unlocated);

    // A reason for emptiness is given only after an answer and only without a worksite. Missing
    // geometry goes before the scope: with 1 unlocated project and a scope of 3 ids, the reason is
    // missing_geometry.
    if (this.isCovered || this.isLoading || !assignment.isAnswered) return;
    if (unlocated > 0) this.markEmpty('missing_geometry');
    else if (scopedIds.length > 0) this.markEmpty('runtime_sites');
  }

  /** While the server has not said where the worker is assigned, an empty list means that nothing is known yet. */
  private tellWhatCoreWatches(): void {
    const { scope } = this;
    const { assignment } = this.request;
    const { localGeofencedScopeCount, nativeSiteCacheCount, nativeArmedGeofenceCount } = scope;
    // Either count is enough: 2 loaded sites and 0 armed geofences give native_shadow_only. If
    // only the phone's own projects are located, the mismatch is flagged but the source stays as
    // it was.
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

  /**
   * Not awaited, and a rejected promise is swallowed, so telemetry neither delays the scope nor
   * makes it fail.
   */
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
