/*
 * Builds the parts of the recovery around one journal and one device key, and puts a few entry
 * points in front of them. A ledger pack comes in through stage, which checks the grant, notes the
 * project and seals the text; a sync request passes the same check before the upload is asked to
 * run. The cursor joins the position in a chain with the order to prune the numbering before it.
 */
import type { NativeDeviceIdentity } from '@/platform/attendanceCore/attendanceCore.types';
import type { RecoveryScope, RecoveryStream } from '@/services/recovery/formats';
import type { DeviceKey } from '../deviceKey';
import type { CoreParts } from '../parts';
import type { Surroundings } from '../surroundings';
import { RecoveryCopy } from './copy';
import { RecoveryDrafts } from './drafts';
import { OwnRows } from './ownRows';
import { RecoveryPacks } from './packs';
import { RestoreHolds } from './restoreHolds';
import { RecoveryUpload } from './upload';

type Around = Pick<CoreParts, 'surroundings' | 'journal' | 'time' | 'outbox' | 'attendance'>;

/** What the core does so that a lost phone does not take its attendance with it. */
export class Recovery {
  readonly holds: RestoreHolds;
  readonly packs: RecoveryPacks;
  readonly drafts: RecoveryDrafts;
  readonly copy: RecoveryCopy;
  readonly upload: RecoveryUpload;
  private readonly key: DeviceKey;
  private readonly clock: Surroundings['clock'];

  constructor({ surroundings, journal, time, outbox, attendance }: Around, key: DeviceKey) {
    // This is a function, so that the holds can ask for the state at the moment they need it, not
    // at construction.
    const hasAttendance = () => attendance.openSessions().length > 0 || outbox.unresolved().length > 0;
    this.key = key;
    this.clock = surroundings.clock;
    this.holds = new RestoreHolds(journal, time, hasAttendance);
    // The order matters: the packs come first because drafts, own rows, copy and upload all share
    // this one instance, and the upload needs the finished copy.
    this.packs = new RecoveryPacks(journal);
    this.drafts = new RecoveryDrafts(journal, this.packs);
    const ownRows = new OwnRows(journal, outbox, this.packs);
    this.copy = new RecoveryCopy(journal, this.packs, this.drafts, ownRows);
    this.upload = new RecoveryUpload({ surroundings, journal, key, packs: this.packs, ownRows, copy: this.copy });
  }

  cursor(stream: RecoveryStream) {
    return {
      ...this.packs.cursor(stream),
      localPrune: this.copy.pruneOrder(stream, Math.floor(this.clock.wallClock())),
    };
  }

  /** Takes a pack of the ledger, from the worker under whose grant the core works and from nobody else. */
  stage(text: string) {
    // Text that is not JSON throws here, and a refused worker leaves no project behind. The text
    // is sealed as it came, not written out again from the parsed object.
    const stream = JSON.parse(text) as RecoveryStream;
    if (!this.upload.isAuthorized(stream)) throw new Error('recovery_authorization_required');
    this.copy.addProject(stream, stream.projectId);
    return this.packs.seal(text);
  }

  requestSync(owner: RecoveryScope): { status: 'scheduled' | 'authorization_required' } {
    if (!this.upload.isAuthorized(owner)) return { status: 'authorization_required' };
    // 'scheduled' says only that the upload was asked for, not that it has finished.
    this.upload.request({ isLedgerStaged: true });
    return { status: 'scheduled' };
  }

  identity(): NativeDeviceIdentity {
    return {
      status: 'ready',
      keyId: this.key.keyId,
      publicKey: this.key.publicKey,
      recoveryRestoreControlVersion: 1,
      recoveryRestoreReadVersion: 1,
      recoveryRestoreTransferVersion: 1,
      recoveryRestoreHoldVersion: 1,
    };
  }

  sign(message: string): { keyId: string; signature: string } {
    return { keyId: this.key.keyId, signature: this.key.sign(message) };
  }
}
