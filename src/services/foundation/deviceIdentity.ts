/*
 * Gives the installation a device id, derived from the phone's key or else random, and a random
 * install generation. Callers that await an identifier first run `initialize`, which combines what
 * is stored with the native key, keeps the result in memory and writes it back. A run that could
 * not read the storage leaves the service unsettled, so the next call tries again; once settled,
 * no later call reads it.
 */
import { crypto } from '#platform/crypto';
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { phoneTime } from '@/utils/time';

const KEYS = {
  deviceId: '@reliability_device_id_v1',
  keyId: '@reliability_device_key_id_v1',
  installGeneration: '@reliability_install_generation_v1',
};

type Identity = Record<keyof typeof KEYS, string | null>;

const KEY_ID_PREFIX = 'sha256:';
const USABLE_KEY_ID = /^sha256:[0-9a-f]{64}$/;

function randomPart(): string {
  const uuid = attempt(() => crypto.randomUuid());
  return (
    uuid ||
    `${phoneTime.now()}_${Array.from({ length: 8 }, () => Math.floor(crypto.random() * 36).toString(36)).join('')}`
  );
}

async function readStored(): Promise<Identity> {
  // Blank text counts as absent.
  const read = async (key: string) => (await keyValue.getItem(key))?.trim() || null;
  const [deviceId, keyId, installGeneration] = await Promise.all([
    read(KEYS.deviceId),
    read(KEYS.keyId),
    read(KEYS.installGeneration),
  ]);
  return { deviceId, keyId: keyId?.toLowerCase() ?? null, installGeneration };
}

async function readNativeKeyId(): Promise<string | null> {
  try {
    // A missing answer becomes the text 'undefined', which the pattern below refuses like any
    // other unusable key.
    const keyId = String((await attendanceCoreModule.getDeviceIdentity())?.keyId)
      .trim()
      .toLowerCase();
    return USABLE_KEY_ID.test(keyId) ? keyId : null;
  } catch {
    return null;
  }
}

/** A stored identifier gives way only to a change of the phone's key, not to its first appearance. */
function chooseDeviceId(stored: Identity, nativeKeyId: string | null): string | null {
  // With no stored key id nothing has changed: a `dev_` id stays when the first key appears, and
  // that key is stored. From then on another key gives `devk_` and its 64 digits.
  const keyChanged = stored.keyId !== null && stored.keyId !== nativeKeyId;
  if (nativeKeyId && (!stored.deviceId || keyChanged)) return `devk_${nativeKeyId.slice(KEY_ID_PREFIX.length)}`;
  return stored.deviceId;
}

/** Who this installation is. The values outlive sign-outs; they tell nothing about the worker. */
export class DeviceIdentityService {
  private isSettled = false;
  private isDeviceIdStored = false;
  private deviceId: string | null = null;
  private installGeneration: string | null = null;

  readonly initialize = singleFlight(async () => {
    if (this.isSettled) return;
    const [stored, nativeKeyId] = await Promise.all([readStored().catch(() => null), readNativeKeyId()]);
    const known: Identity = stored ?? { deviceId: null, keyId: null, installGeneration: null };

    // What the stored values and the key give wins over what an earlier, unsettled call made up.
    // Without that middle value each such call could answer another random id.
    this.deviceId = chooseDeviceId(known, nativeKeyId) ?? this.deviceId ?? `dev_${randomPart()}`;
    this.installGeneration = known.installGeneration ?? this.installGeneration ?? `install_${randomPart()}`;

    // A failed read does not mean that nothing is stored: the values then serve until a later call can read.
    if (!stored) return;
    this.isSettled = true;
    // False for a new or changed id even if the write below succeeds; `getLastingDeviceId` then
    // writes it once more and learns the outcome.
    this.isDeviceIdStored = stored.deviceId === this.deviceId;
    await this.store({ deviceId: this.deviceId, keyId: nativeKeyId, installGeneration: this.installGeneration });
  });

  async getDeviceId(): Promise<string> {
    await this.initialize();
    return this.deviceId!;
  }

  /** Null while the id is one that the next process may not have. */
  async getLastingDeviceId(): Promise<string | null> {
    const deviceId = await this.getDeviceId();
    if (this.isSettled && !this.isDeviceIdStored) {
      const [written] = await Promise.allSettled([keyValue.setItem(KEYS.deviceId, deviceId)]);
      this.isDeviceIdStored ||= written.status === 'fulfilled';
    }
    return this.isDeviceIdStored ? deviceId : null;
  }

  async getInstallGeneration(): Promise<string> {
    await this.initialize();
    return this.installGeneration!;
  }

  /** What is known without asking the storage. */
  getCachedDeviceId(): string | null {
    return this.deviceId;
  }

  private async store(identity: Identity): Promise<void> {
    // An unreadable native key leaves the stored key id in place, so that a later change of key is
    // still noticed.
    const present = (Object.keys(KEYS) as (keyof Identity)[]).filter((name) => identity[name] !== null);
    await Promise.allSettled(present.map((name) => keyValue.setItem(KEYS[name], identity[name]!)));
  }
}

export const deviceIdentityService = new DeviceIdentityService();
