/*
 * Checks how `DeviceIdentityService` settles its two identifiers from the phone key and from what
 * is stored, and what it answers while storage fails. Each start of the application is a new
 * service over the same key-value storage, so what two starts share can have come only from there
 * or from the native key. Faults and the native answer are set before the call that is to meet
 * them.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { DeviceIdentityService } from './deviceIdentity';

const STORED = {
  deviceId: '@reliability_device_id_v1',
  keyId: '@reliability_device_key_id_v1',
  installGeneration: '@reliability_install_generation_v1',
};
const KEY_A = 'a'.repeat(64);
const KEY_B = 'b'.repeat(64);

const nativeIdentity = jest.spyOn(attendanceCoreModule, 'getDeviceIdentity');

function withNativeKey(keyId: string | null) {
  // Null makes the whole native answer null, not an answer without a key.
  nativeIdentity.mockResolvedValue((keyId && { keyId }) as never);
}

/** What the next start of the application finds. */
async function nextStart() {
  const service = new DeviceIdentityService();
  return { deviceId: await service.getDeviceId(), installGeneration: await service.getInstallGeneration() };
}

beforeEach(async () => {
  phone.storage.setFaults([]);
  await keyValue.multiRemove(Object.values(STORED));
  withNativeKey(null);
});

test('the identifier follows a change of the phone key, the install generation does not', async () => {
  withNativeKey(` SHA256:${KEY_A.toUpperCase()} `);
  const first = await nextStart();
  expect(first.deviceId).toBe(`devk_${KEY_A}`);
  expect(first.installGeneration).toMatch(/^install_[0-9a-f-]{36}$/);
  withNativeKey(`sha256:${KEY_B}`);
  expect(await nextStart()).toEqual({ ...first, deviceId: `devk_${KEY_B}` });
  expect(await keyValue.getItem(STORED.keyId)).toBe(`sha256:${KEY_B}`);
});

// The first has no prefix, the second only 63 digits after it.
test.each([KEY_A, `sha256:${KEY_A.slice(1)}`])(
  'an unusable key (%s) gives a random identifier that stays',
  async (key) => {
    withNativeKey(key);
    const first = await nextStart();
    expect(first.deviceId).toMatch(/^dev_[0-9a-f-]{36}$/);
    // A first key finds no stored key id, so the identifier stays, but the key id is stored: from
    // then on KEY_B counts as a change.
    withNativeKey(`sha256:${KEY_A}`);
    expect(await nextStart()).toEqual(first);
    withNativeKey(`sha256:${KEY_B}`);
    expect((await nextStart()).deviceId).toBe(`devk_${KEY_B}`);
  },
);

test('simultaneous first calls agree, and the answer is then at hand without storage', async () => {
  const service = new DeviceIdentityService();
  expect(service.getCachedDeviceId()).toBeNull();
  const [one, other] = await Promise.all([service.getDeviceId(), service.getDeviceId()]);
  expect(one).toBe(other);
  expect(service.getCachedDeviceId()).toBe(one);
});

test('storage that cannot be read for a while costs the phone neither identifier', async () => {
  const known = await nextStart();
  const service = new DeviceIdentityService();
  // One failing read is enough: the three values are read together, so the stored device id is not
  // seen either.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching: 'install_generation', effect: 'fail' }]);
  const temporary = await service.getDeviceId();
  expect(temporary).not.toBe(known.deviceId);
  expect([await service.getDeviceId(), await service.getLastingDeviceId()]).toEqual([temporary, null]);
  phone.storage.setFaults([]);
  expect(await service.getDeviceId()).toBe(known.deviceId);
  expect(await nextStart()).toEqual(known);
});

test('a new identifier counts as lasting only once it is stored', async () => {
  const service = new DeviceIdentityService();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  expect(await service.getLastingDeviceId()).toBeNull();
  phone.storage.setFaults([]);
  // The retry must come first, since it writes the identifier that the next start then reads.
  expect(await service.getLastingDeviceId()).toBe((await nextStart()).deviceId);
});
