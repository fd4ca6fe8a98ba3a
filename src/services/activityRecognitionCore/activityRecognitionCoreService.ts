/*
 * Keeps one native recognition session in step with the visit and forwards classifications and
 * location contexts to it. A start first makes sure that the core has a profile matching the
 * current consent, then opens the session, and only after that are observations let through.
 * Starts, stops and consent changes can overlap at each await, so the code compares session
 * objects afterwards to see whether its own request is still the valid one.
 */
import type {
  ActivityLocationContext,
  LiveActivityState,
  RecognitionSession,
  RecognitionZone,
} from '#platform/activityRecognitionCore';
import { canReadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { type ActivityClassification, sensorFusionService } from '@/services/activity/sensorFusionService';
import type { CollectionGeofence } from '@/services/timeTracking/timeTrackingService/partners';
import { hasTrackingConsentAccepted } from '@/store/trackingConsent';
import { createChain } from '@/utils/async';
import { activityRecognitionCoreModule as core, isActivityRecognitionCoreNativeAvailable } from './module';
import { buildDefaultProfile, DEFAULT_PLACEMENT } from './profile';
import { buildShadowObservation, type ShadowContext } from './shadowObservation';

export interface RecognitionSessionRequest extends Partial<Omit<RecognitionSession, 'sessionId' | 'companyId'>> {
  /** Becomes the session's id. */
  localEntryId: string;
  workerId: string;
  companyId?: string | null;
  geofence?: CollectionGeofence | null;
}

function zonesOf({ geofence, projectId: id, projectName }: RecognitionSessionRequest): RecognitionZone[] {
  // A zone needs both a centre and an id, so a request lacking either is configured without zones.
  if (!geofence || !id) return [];
  return [{ id, name: projectName || id, latitude: geofence.lat, longitude: geofence.lng, radius: geofence.radius }];
}

function sessionOf(request: RecognitionSessionRequest, companyId: string): RecognitionSession {
  return {
    sessionId: request.localEntryId,
    workerId: request.workerId,
    companyId,
    projectId: request.projectId ?? null,
    projectName: request.projectName ?? null,
    timeEntryId: request.timeEntryId ?? null,
    activeTaskId: request.activeTaskId ?? null,
    zoneId: request.zoneId ?? null,
    isOnSite: request.isOnSite ?? null,
    placement: request.placement ?? DEFAULT_PLACEMENT,
  };
}

/** Has the native recognition core follow each visit, and shows it what the application senses itself. */
export class ActivityRecognitionCoreService {
  /**
   * Set only once the core has accepted the session. While it is null, classifications and
   * location contexts are dropped.
   */
  private currentSession: RecognitionSession | null = null;
  /** Takes no observations yet. A stop, a withdrawal or a newer start takes it away. */
  private startingSession: RecognitionSession | null = null;
  /**
   * Key of the profile and consent last accepted by the core; null forces the next
   * ensureConfigured to send the profile again.
   */
  private configuredProfileVersion: string | null = null;
  /** A profile that says "granted" must not reach the core behind the withdrawal. */
  private readonly configureInTurn = createChain();

  isNativeAvailable(): boolean {
    return isActivityRecognitionCoreNativeAvailable();
  }

  /** Once for each profile and consent: the zones of later visits are not sent. */
  async ensureConfigured(zones: RecognitionZone[] = [], extras: object[] = []): Promise<void> {
    if (!this.isNativeAvailable()) return;
    await this.configureInTurn(async () => {
      // Consent is read inside the turn, not before it, so a change made while waiting is still
      // seen.
      const profile = { ...buildDefaultProfile(), trackingConsentGranted: await hasTrackingConsentAccepted() };
      // Runs even when the key is unchanged, so sensor fusion gets the profile's tuning on each
      // call that comes this far.
      sensorFusionService.setClassifierTuning(profile.classifierTuning ?? {});
      const key = `${profile.profileId}:${profile.profileVersion}:${profile.trackingConsentGranted}`;
      if (key === this.configuredProfileVersion) return;
      await core.configureRecognitionProfile(profile, zones, extras);
      // Stored only after the core has accepted the profile, so a failed attempt is repeated by
      // the next call.
      this.configuredProfileVersion = key;
    });
  }

  async onTrackingConsentChanged(isGranted: boolean): Promise<void> {
    if (!this.isNativeAvailable()) return;
    this.configuredProfileVersion = null;
    // A grant only clears the key; the profile goes out with the next start.
    if (isGranted) return;
    // Makes a start that is still waiting give up at its next check.
    this.startingSession = null;
    await this.configureInTurn(() => {
      // Cleared again because a configuration that was ahead in the queue may have stored its key
      // since the first clearing. Left in place, that key could make a later call skip sending the
      // profile.
      this.configuredProfileVersion = null;
      return core.configureRecognitionProfile(buildDefaultProfile());
    }).catch(() => undefined);
    // Reached even when the reset of the profile failed, so a withdrawal still tries to end the
    // running session.
    await this.stopSession();
  }

  async startSession(request: RecognitionSessionRequest): Promise<void> {
    // An id of blanks alone becomes empty and, like a missing one, prevents the start.
    const companyId = request.companyId?.trim();
    if (!this.isNativeAvailable() || !companyId) return;
    const session = sessionOf(request, companyId);
    // Cleared before the first await, so that observations arriving during the start are not
    // credited to the previous visit.
    this.currentSession = null;
    this.startingSession = session;
    try {
      await this.ensureConfigured(zonesOf(request));
      // Compares the object and not its id, so a newer start for the same entry also makes this
      // one give way.
      if (this.startingSession !== session) return;
      await core.startRecognitionSession(session);
      // If the start was overtaken while the core was opening the session, that session is closed
      // again, unless a newer request uses the same id; stopping it then would end the newer one.
      if (this.startingSession === session) this.currentSession = session;
      else if (!this.isWanted(session.sessionId)) await core.stopRecognitionSession(session.sessionId);
    } finally {
      // Clears only its own request, so a failed or overtaken start does not cancel the one that
      // followed.
      if (this.startingSession === session) this.startingSession = null;
    }
  }

  /** Without an id: whatever runs or is about to, also what an earlier process had begun. */
  async stopSession(sessionId?: string | null): Promise<void> {
    // A stop for one particular id leaves a pending start for another visit alone.
    if (!sessionId || this.startingSession?.sessionId === sessionId) this.startingSession = null;
    const running = this.currentSession;
    // The given id comes first, then the running session, and only then is the core asked what it
    // still has open.
    const id = sessionId || running?.sessionId || (await this.findLeftOver());
    if (!id) return;
    await core.stopRecognitionSession(id);
    // The field is cleared only if it still holds the session that was stopped, since a new visit
    // may have begun during the await. If the core rejects the stop, the session stays current and
    // can be stopped again.
    if (this.currentSession === running && running?.sessionId === id) this.currentSession = null;
  }

  async ingestShadowClassification(classification: ActivityClassification, context: ShadowContext = {}): Promise<void> {
    if (!this.currentSession) return;
    await core.ingestShadowObservation(buildShadowObservation(this.currentSession, classification, context));
  }

  async ingestLocationContext(context: ActivityLocationContext): Promise<void> {
    if (!this.currentSession || !canReadRawEvidence(context)) return;
    // The id is written after the spread, so the running session's id prevails over one in the
    // context.
    await core.ingestLocationContext({ ...context, sessionId: this.currentSession.sessionId });
  }

  async getLiveState(): Promise<LiveActivityState | null> {
    return this.isNativeAvailable() ? core.getLiveActivityState() : null;
  }

  /** The core outlives the application, and a visit may end while that is dead. */
  private async findLeftOver(): Promise<string | null> {
    const { sessionId } = await core.getLiveActivityState();
    // A session that is starting or current here is not a leftover, so a stop without an id cannot
    // end a visit that began while the core was being asked.
    return sessionId && !this.isWanted(sessionId) ? sessionId : null;
  }

  private isWanted(sessionId: string): boolean {
    return [this.startingSession, this.currentSession].some((session) => session?.sessionId === sessionId);
  }
}

export const activityRecognitionCoreService = new ActivityRecognitionCoreService();
