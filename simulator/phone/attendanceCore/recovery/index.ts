import type { NativeDeviceIdentity } from '@/platform/attendanceCore/attendanceCore.types';
import type { DeviceKey } from '../deviceKey';
import type { Journal } from '../journal';
import type { TrustedTime } from '../trustedTime';
import { RecoveryCopy } from './copy';
import { RecoveryDrafts } from './drafts';
import { RecoveryPacks } from './packs';
import { RestoreHolds } from './restoreHolds';

/** What the core does so that a lost phone does not take its attendance with it. */
export class Recovery {
  readonly holds: RestoreHolds;
  readonly packs: RecoveryPacks;
  readonly drafts: RecoveryDrafts;
  readonly copy: RecoveryCopy;

  constructor(
    journal: Journal,
    time: TrustedTime,
    private readonly key: DeviceKey,
  ) {
    this.holds = new RestoreHolds(journal, time);
    this.packs = new RecoveryPacks(journal);
    this.drafts = new RecoveryDrafts(journal, this.packs);
    this.copy = new RecoveryCopy(journal, time, this.packs);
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
