/*
 * Keeps two stored lists on the phone: a journal of operation events and the evidence of
 * attendance transitions. An event goes from its input through createCriticalEvent into the
 * journal, which is then loaded, trimmed and saved. Transition reports first wait for the lists,
 * the policy and the device id, and are then merged in one stretch without waiting. Upload code
 * can take the unsynced events, oldest first, and report their ids back through markSynced. The
 * query methods hand out copies, so callers cannot change the stored records by accident.
 */
import { appState } from '#platform/appState';
import { device } from '#platform/device';
import { type PlainRecord, toToken } from '@/utils/plainData';
import { StoredRecords, toLimit } from '@/utils/storedRecords';
import { phoneTime } from '@/utils/time';
import { getAppBuildInfo, getInstalledReleaseLabel, getWorkerSessionDeviceInfo } from '../buildInfo';
import { deviceIdentityService } from '../deviceIdentity';
import {
  buildTimelines,
  type CriticalEventInput,
  type CriticalOperationEvent,
  createCriticalEvent,
  describeReliabilityEvent,
  keepWithinLimit,
  type OperationTimeline,
  type ReliabilityCaptureInput,
} from './criticalEvents';
import { reliabilityPolicyStateService } from './policyState';
import {
  addTransitionEvidence,
  type TransitionEvidenceInput,
  type TransitionEvidenceRecord,
  type TransitionSurroundings,
} from './transitionEvidence';

/**
 * Turns a throwing platform call into null, so that one unreadable fact does not stop a capture.
 * It covers synchronous reads only: a promise that rejects later would pass through uncaught.
 */
function readOrNull<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/** The build and the phone under which something happened. */
function readContext(): PlainRecord {
  // The same build object feeds the device lookup, the release label and the fields below, so one
  // context cannot mix two builds.
  const build = getAppBuildInfo();
  // The defaults replace undefined with null, so these three keys keep an explicit value in the
  // context.
  const { deviceModel = null, osName = null, osVersion = null } = getWorkerSessionDeviceInfo(build);
  return {
    appState: readOrNull(() => appState.current()) ?? 'unknown',
    installedVersionLabel: getInstalledReleaseLabel(build),
    buildFingerprint: build.fingerprint,
    appVersion: build.appVersion,
    nativeBuildVersion: build.nativeBuildVersion,
    runtimeVersion: build.runtimeVersion,
    updateId: build.updateId,
    updateChannel: build.updateChannel,
    devicePlatform: build.platform,
    deviceModel,
    osName,
    osVersion,
  };
}

/** A bounded journal of the operations that attendance depends on, with the evidence of every check-in and check-out. */
export class CriticalOperationTelemetryService {
  private readonly events = new StoredRecords<CriticalOperationEvent>('@critical_operation_telemetry_events');
  private readonly evidence = new StoredRecords<TransitionEvidenceRecord>('@transition_evidence_v1');

  /**
   * Loads both lists side by side. Both capture paths await it again on each call, so it has to
   * stay harmless when repeated.
   */
  async initialize(): Promise<void> {
    await Promise.all([this.events.load(), this.evidence.load()]);
  }

  /**
   * Building and appending happen before the first await, so the context describes the moment of
   * the call and not the moment when storage answered.
   */
  async captureEvent(input: CriticalEventInput): Promise<CriticalOperationEvent> {
    const event = createCriticalEvent(input, readContext());
    this.events.records.push(event);
    // The trim must come after the load: cutting earlier would measure the list before the stored
    // events had a chance to be in it.
    await this.initialize();
    this.events.records = keepWithinLimit(this.events.records);
    await this.saveEvents();
    return event;
  }

  /**
   * Only translates the input; context, trimming and saving are those of captureEvent.
   */
  captureReliabilityEvent(input: ReliabilityCaptureInput): Promise<CriticalOperationEvent> {
    return this.captureEvent(describeReliabilityEvent(input));
  }

  /** Merges every report of one transition into one record, and answers a copy of it. */
  async captureTransitionEvidence(input: TransitionEvidenceInput): Promise<TransitionEvidenceRecord> {
    // One input gives exactly one output, so the first element exists. The copy is needed because
    // captureTransitions returns the records themselves, guarded only by their Readonly type.
    const [record] = await this.captureTransitions([input]);
    return this.evidence.copyOf(record!);
  }

  /** The same for many at once, whose long list is stored once. */
  async captureTransitions(
    inputs: readonly TransitionEvidenceInput[],
  ): Promise<readonly Readonly<TransitionEvidenceRecord>[]> {
    await this.initialize();
    const policy = await reliabilityPolicyStateService.getSnapshot();
    const deviceId = await deviceIdentityService.getDeviceId();

    // No waiting from here on: two reports of one transition that overlap must end in one record.
    const hardware = readOrNull(() => device.hardware());
    // One set of surroundings serves the whole batch, so all its reports share the same capture
    // time, policy and context. Here an unreadable app state stays null, whereas readContext
    // writes 'unknown'.
    const surroundings: TransitionSurroundings = {
      capturedAt: phoneTime.now(),
      deviceId,
      manufacturer: toToken(hardware?.manufacturer) ?? hardware?.brand ?? null,
      osVersion: readOrNull(() => device.os().version),
      appState: readOrNull(() => appState.current()),
      policy,
      context: readContext(),
    };
    // Inputs are merged in their given order into the same list, so a later report of a transition
    // meets what an earlier one in the batch has left there.
    const captured = inputs.map((input) => addTransitionEvidence(this.evidence.records, input, surroundings));
    await Promise.all([this.evidence.save(), this.events.saveOwed()]);
    return captured;
  }

  /** Oldest first; with an owner, only the events that name him. */
  getUnsyncedEvents(limit?: number, owner?: { companyId: string; workerId: string }): CriticalOperationEvent[] {
    // The first filter already makes a new array, so sorting does not reorder the journal. Cutting
    // after the sort means that a small limit yields the oldest waiting events. copyOf is passed
    // without its store, so it must work without a receiver.
    return this.events.records
      .filter((event) => event.synced === 0)
      .filter((event) => !owner || (event.companyId === owner.companyId && event.workerId === owner.workerId))
      .sort((a, b) => a.timestamp - b.timestamp)
      .slice(0, toLimit(limit, 100, 500))
      .map(this.events.copyOf);
  }

  /**
   * Null or undefined ids make an empty set, and ids that are unknown or already marked change
   * nothing.
   */
  async markSynced(ids: readonly string[] | null | undefined): Promise<void> {
    const uploaded = new Set(ids);
    const isNew = (event: CriticalOperationEvent) => event.synced === 0 && uploaded.has(event.id);
    const { records } = this.events;
    // Returning here spares a write when no event would change.
    if (!records.some(isNew)) return;
    // Changed events are replaced by new objects in a new array; an array or event taken earlier
    // keeps its old state.
    this.events.records = records.map((event) => (isNew(event) ? { ...event, synced: 1 } : event));
    await this.saveEvents();
  }

  getStats(): { total: number; unsynced: number } {
    const { records } = this.events;
    return { total: records.length, unsynced: records.filter((event) => event.synced === 0).length };
  }

  /**
   * Newest first. The copy is reversed before the stable sort so that equal timestamps also come
   * latest first: A and B, appended in that order at time 10, are returned as B, A.
   */
  getRecentEvents(limit?: number): CriticalOperationEvent[] {
    return [...this.events.records]
      .reverse()
      .sort((a, b) => b.timestamp - a.timestamp)
      .slice(0, toLimit(limit, 200, 2000))
      .map(this.events.copyOf);
  }

  getRecentOperationTimelines({
    operationLimit,
    perOperationLimit,
  }: {
    operationLimit?: number;
    perOperationLimit?: number;
  } = {}): OperationTimeline[] {
    return buildTimelines(this.events.records, toLimit(operationLimit, 20, 200), toLimit(perOperationLimit, 40, 500));
  }

  /**
   * Sorts a copy of the list by capture time, latest first; records with equal times keep their
   * stored order.
   */
  getRecentTransitionEvidence(limit?: number): TransitionEvidenceRecord[] {
    return [...this.evidence.records]
      .sort((a, b) => b.captured_at - a.captured_at)
      .slice(0, toLimit(limit, 100, 1000))
      .map(this.evidence.copyOf);
  }

  /**
   * Oldest first. An operation id that gives no token finds nothing; without the undefined check
   * it could match records that have no operation id.
   */
  listTransitionEvidenceByOperationId(operationId: string | null | undefined): TransitionEvidenceRecord[] {
    const id = toToken(operationId);
    return this.evidence.records
      .filter((record) => id !== undefined && record.operation_id === id)
      .sort((a, b) => a.captured_at - b.captured_at)
      .map(this.evidence.copyOf);
  }

  /**
   * Mirrors the end of captureTransitions: the list that changed is saved, and the other one gets
   * the chance to write what it still owes.
   */
  private async saveEvents(): Promise<void> {
    await Promise.all([this.events.save(), this.evidence.saveOwed()]);
  }
}

export const criticalOperationTelemetryService = new CriticalOperationTelemetryService();
