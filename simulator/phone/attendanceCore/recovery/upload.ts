/*
 * Sends sealed packs to the backend and then asks it to verify a point made of the chain heads. A
 * request seals first and then starts a run; a failed run notes its trouble in the journal and
 * sets a timer that makes the next request. Authorization, network and the stop signal are checked
 * again before each call, since they can change during a run.
 */
import { randomUUID } from 'node:crypto';
import type { RecoveryScope } from '@/services/recovery/formats';
import { runOnceMoreWhenAsked } from '@/utils/async';
import type { DeviceKey } from '../deviceKey';
import type { Cell, Journal } from '../journal';
import type { Surroundings } from '../surroundings';
import type { RecoveryCopy, VerifiedPoint } from './copy';
import type { OwnRows } from './ownRows';
import { isSameScope, type RecoveryPacks } from './packs';

const CALL_LIMIT_MS = 15_000;
const RETRY_AFTER_MS = 300_000;
/**
 * Both limits must be reached before status reports no progress: three failures at the 300-second
 * retry interval span only about ten minutes, short of the thirty required here.
 */
const STUCK_AFTER_FAILURES = 3;
const STUCK_AFTER_MS = 1_800_000;

interface Grant extends RecoveryScope {
  grantId: string;
  expiresAt: number;
  backendUrl: string;
}

interface Trouble {
  owner: RecoveryScope;
  since: number;
  failures: number;
  reason: string;
}

interface Parts {
  surroundings: Surroundings;
  journal: Journal;
  key: DeviceKey;
  packs: RecoveryPacks;
  ownRows: OwnRows;
  copy: RecoveryCopy;
}

/** Brings the packs to the backend and has it verify them, with or without the application, while the phone is online. */
export class RecoveryUpload {
  private readonly grant: Cell<Grant | null>;
  private readonly trouble: Cell<Trouble | null>;
  private readonly stopped = new AbortController();
  private retry: object | null = null;
  private underWay: Promise<void> = Promise.resolve();
  private readonly runAgain = runOnceMoreWhenAsked(() => this.run());

  constructor(private readonly parts: Parts) {
    this.grant = parts.journal.cell<Grant | null>('recoveryUpload', null);
    this.trouble = parts.journal.cell<Trouble | null>('recoveryTrouble', null);
  }

  /**
   * The grant must belong to this phone's key, because that key signs each call made under it.
   * Null withdraws the authorization.
   */
  configure(grant: Grant | null): void {
    if (grant && grant.installKeyId !== this.parts.key.keyId) throw new Error('recovery_install_key_changed');
    this.grant.set(grant);
  }

  isAuthorized(owner: RecoveryScope): boolean {
    const grant = this.liveGrant();
    return grant !== null && isSameScope(grant, owner);
  }

  /** Seals what is new in the core's own outbox at once, and sends when it can. */
  request({ isLedgerStaged = false } = {}): void {
    const grant = this.liveGrant();
    if (!grant) return;
    const { copy, ownRows } = this.parts;
    for (const projectId of copy.projectsOf(grant)) {
      copy.addProject(grant, projectId);
      ownRows.capture(grant, projectId, isLedgerStaged);
    }
    this.underWay = this.runAgain();
  }

  settled(): Promise<void> {
    return this.underWay;
  }

  status() {
    const grant = this.liveGrant();
    const trouble = grant && this.troubleOf(grant);
    const ofNobody = {
      status: 'authorization_required',
      projectCount: 0,
      lastVerifiedAt: null,
      newerDataPending: false,
    };
    return {
      scope: 'server_inventory',
      localCoverage: 'not_assessed',
      ...(grant ? this.parts.copy.status(grant) : { ...ofNobody, owner: null, lastComplete: null }),
      noProgress:
        trouble !== null && trouble.failures >= STUCK_AFTER_FAILURES && this.now() - trouble.since >= STUCK_AFTER_MS,
      reason: trouble?.reason ?? null,
    };
  }

  /**
   * An aborted signal cannot be reset, so a stopped instance sends nothing more. A call already
   * under way runs on, but its answer is discarded before it can change the journal.
   */
  stop(): void {
    this.stopped.abort();
    this.parts.surroundings.clock.clearTimeout(this.retry);
  }

  private async run(): Promise<void> {
    const { clock } = this.parts.surroundings;
    const grant = this.liveGrant();
    // Being offline or without a grant is no failure: no trouble is noted and no timer is set, so
    // another request has to start the next run.
    if (!grant || !this.maySend(grant)) return;
    // This run takes the place of the pending retry; without this, failed runs started by other
    // requests would pile up timers.
    clock.clearTimeout(this.retry);
    try {
      await this.send(grant);
      if (this.trouble.get()) this.trouble.set(null);
    } catch (error) {
      // If the grant, the network or the core itself went away during the run, the error is not
      // counted and no retry is set.
      if (!this.maySend(grant)) return;
      // The first failure fixes since and later ones only raise the count: failures at 12:00 and
      // 12:05 leave 12:00 and 2. Trouble of another owner is ignored, so counting starts afresh.
      const { since = this.now(), failures = 0 } = this.troubleOf(grant) ?? {};
      // Only messages that are wholly a recovery_ code are kept; others, such as the text of a
      // network error, become the general reason.
      const reason = /^recovery_[a-z_]+$/.exec((error as Error).message)?.[0] ?? 'recovery_upload_failed';
      this.trouble.set({ owner: grant, since, failures: failures + 1, reason });
      this.retry = clock.setTimeout(() => this.request(), RETRY_AFTER_MS);
    }
  }

  private async send(grant: Grant): Promise<void> {
    const { packs, copy } = this.parts;
    // The heads are taken with the packs: whatever is sealed meanwhile belongs to the next point.
    const heads = copy.isVerifiedAsItStands(grant) ? null : copy.headsOf(grant);
    // Packs go before the point, because the point refers to them by hash. Each is marked as soon
    // as it is accepted, so a run that breaks off at the third of five resumes with the third.
    for (const { packId, text } of packs.unsentOf(grant)) {
      await this.post(grant, 'packs', 'attendance_recovery_upload_v1', { packId }, { text });
      packs.markSent(packId);
    }
    if (!heads) return;
    const projects = heads.map(({ projectId, nativeHead, offline }) => ({
      projectId,
      nativeHead,
      offlineHead: offline.packId,
    }));
    const point = await this.post(grant, 'points', 'attendance_recovery_point_v1', {
      requestId: randomUUID(),
      projects,
    });
    copy.keepPoint(grant, point as VerifiedPoint, heads);
  }

  /**
   * The signature covers the tag, the grant id and the values of signed in property order, so
   * reordering that literal changes what is signed. For a pack this is the tag, grantId and
   * packId; the text in rest is covered only through packId, which is its hash.
   */
  private async post(grant: Grant, path: string, tag: string, signed: object, rest: object = {}): Promise<unknown> {
    if (!this.maySend(grant)) throw new Error('recovery_upload_interrupted');
    const signature = this.parts.key.sign(JSON.stringify([tag, grant.grantId, ...Object.values(signed)]));
    const response = await fetch(`${grant.backendUrl}/api/recovery/${path}`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${grant.grantId}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ ...signed, ...rest, signature }),
      signal: AbortSignal.timeout(CALL_LIMIT_MS),
    });
    const answer = (await response.json()) as { error?: string };
    // Another core may be writing the journal by now.
    this.stopped.signal.throwIfAborted();
    // The backend's error becomes the message from which run derives the stored reason.
    if (!response.ok) throw new Error(answer.error);
    return answer;
  }

  private maySend(grant: Grant): boolean {
    return !this.stopped.signal.aborted && this.isAuthorized(grant) && (this.parts.surroundings.isOnline?.() ?? false);
  }

  /**
   * An expired grant stays in the journal but reads as null, from the very millisecond of
   * expiresAt.
   */
  private liveGrant(): Grant | null {
    const grant = this.grant.get();
    return grant && grant.expiresAt > this.now() ? grant : null;
  }

  private troubleOf(owner: RecoveryScope): Trouble | null {
    const trouble = this.trouble.get();
    return trouble && isSameScope(trouble.owner, owner) ? trouble : null;
  }

  private now(): number {
    return this.parts.surroundings.clock.wallClock();
  }
}
