/*
 * Tests the vault on the simulated phone: what it writes, what it refuses to open and how it
 * treats its key. Expected cipher text is rebuilt with Node's crypto and the noble cipher instead
 * of the vault's own code, so a change in key derivation, nonce split or bound data shows as a
 * mismatch. Faults and the stored key are reset before each test.
 */
import { createCipheriv, hkdfSync } from 'node:crypto';
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js';
import { phone } from '@simulator/testing/phone';
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { damage } from '../testing';
import { MobileAgentMediaVault } from './vault';
import { vaultOfThisPhone } from './vaultStorage';

const KEY = 'kestrane.mobile_agent_media_key.v1';
const IDENTITY = { mediaId: 'voice:1', companyId: 'firm', workerId: 'ion', mimeType: 'Audio/MP4' };
/**
 * Four bytes seal to twenty, since AES-GCM adds a 16-byte tag; the lengths 19 and 3 further down
 * are each one short.
 */
const bytes = new Uint8Array([1, 2, 3, 250]);
const vault = new MobileAgentMediaVault();
const hex = (text: string | null) => Uint8Array.from(Buffer.from(text!, 'hex'));
/**
 * Spelled out as text because field order and lower case count: Audio/MP4 in the identity is bound
 * as audio/mp4, and any other byte would fail authentication.
 */
const boundTo = ({ plaintextSha256 }: { plaintextSha256: string }) =>
  Uint8Array.from(
    Buffer.from(
      `{"version":1,"mediaId":"voice:1","companyId":"firm","workerId":"ion","mimeType":"audio/mp4","plaintextSha256":"${plaintextSha256}"}`,
    ),
  );
/**
 * Carries the identity along, so that the result can be handed straight to open.
 */
const seal = async () => ({ ...IDENTITY, ...(await vault.sealBytes({ ...IDENTITY, bytes })) });

beforeEach(() => {
  phone.storage.setFaults([]);
  return vaultOfThisPhone.setSecret(KEY, '');
});

test('two first seals share one key, and each file is the bare cipher text, bound to its owner', async () => {
  // Neither seal waits for the other, so both ask for the key while it is still being made.
  const [one, other] = await Promise.all([seal(), seal()]);
  expect(one.encryptedFileUri).not.toBe(other.encryptedFileUri);
  expect([...(await vault.open({ ...other, mimeType: 'audio/mp4' }))]).toEqual([...bytes]);

  const [key, nonce] = [hex(await vaultOfThisPhone.getSecret(KEY)), hex(one.nonceHex)];
  // The first 12 of the 24 nonce bytes salt the file's key, and the last 12 are the AES nonce.
  const fileKey = new Uint8Array(hkdfSync('sha256', key, nonce.subarray(0, 12), 'aes-256-gcm-v1', 32));
  const cipher = createCipheriv('aes-256-gcm', fileKey, nonce.subarray(12)).setAAD(boundTo(one));
  const sealed = Buffer.concat([cipher.update(bytes), cipher.final(), cipher.getAuthTag()]);
  expect([...(await files.readBytes(one.encryptedFileUri))]).toEqual([...sealed]);
  expect(one.encryptedFileUri).toMatch(`/mobile-agent-media-v1/${one.ciphertextSha256}.encrypted`);
});

test('what an earlier version has sealed opens', async () => {
  const sealed = await seal();
  // The earlier algorithm takes the stored key as it is and all 24 nonce bytes, with the same
  // bound data.
  const cipher = xchacha20poly1305(hex(await vaultOfThisPhone.getSecret(KEY)), hex(sealed.nonceHex), boundTo(sealed));
  const earlier = cipher.encrypt(bytes);
  // Replaces the file in place, so its hash must be given anew; the length stays 20, for this tag
  // has 16 bytes too.
  await files.writeBytes(sealed.encryptedFileUri, earlier);
  const ciphertextSha256 = await vaultOfThisPhone.sha256(earlier);
  const opened = await vault.open({ ...sealed, ciphertextSha256, algorithm: 'xchacha20-poly1305-v1' });
  expect([...opened]).toEqual([...bytes]);
});

test('a cipher that the phone has no memory for makes no file a damaged one', async () => {
  const sealed = await seal();
  // The phone's cipher fails once, and the same call must still return the four bytes.
  jest.spyOn(crypto, 'decryptAesGcm').mockRejectedValueOnce(new Error('OutOfMemoryError'));
  expect(await vault.open(sealed)).toHaveLength(4);
});

// The message shows which check stops each change: workerId is bound to the cipher text and fails
// authentication, while plaintextByteLength is not bound and is compared only after decryption.
test.each([
  [{ workerId: 'vasile' }, 'media ciphertext authentication integrity failed'],
  [{ mediaId: 'x'.repeat(221) }, 'media mediaId is invalid'],
  [{ nonceHex: 'A'.repeat(48) }, 'media encrypted metadata is invalid'],
  [{ algorithm: 'aes' as never }, 'media encryption algorithm is unsupported'],
  [{ ciphertextByteLength: 19 }, 'media ciphertext integrity failed'],
  [{ plaintextByteLength: 3 }, 'media plaintext integrity failed'],
])('a file does not open with %j', async (changes, message) => {
  await expect(vault.open({ ...(await seal()), ...changes })).rejects.toThrow(message);
});

test('a changed file does not open', async () => {
  const sealed = await seal();
  // The file's hash is compared before decryption, hence the ciphertext message and not the
  // authentication one.
  await damage(sealed.encryptedFileUri);
  await expect(vault.open(sealed)).rejects.toThrow('media ciphertext integrity failed');
});

test('no key is made for opening, after a failed read, or over a damaged one', async () => {
  const sealed = await seal();
  const key = (await vaultOfThisPhone.getSecret(KEY))!;
  phone.storage.setFaults([{ store: 'secureStore', operation: 'read', effect: 'fail' }]);
  await expect(seal()).rejects.toThrow();
  phone.storage.setFaults([]);
  expect(await vaultOfThisPhone.getSecret(KEY)).toBe(key);

  // Leaves 63 hex digits where 64 are needed.
  await vaultOfThisPhone.setSecret(KEY, key.slice(1));
  await expect(seal()).rejects.toThrow('media encryption key is invalid');
  await vaultOfThisPhone.setSecret(KEY, '');
  await expect(vault.open(sealed)).rejects.toThrow('media encryption key is unavailable');
  // Spaces and capitals are normalised on reading, so this is still the same key.
  await vaultOfThisPhone.setSecret(KEY, ` ${key.toUpperCase()} `);
  expect(await vault.open(sealed)).toHaveLength(4);
});

test('a sealed file is never written over', async () => {
  await vaultOfThisPhone.writeEncryptedAtomically('abc', bytes);
  await expect(vaultOfThisPhone.writeEncryptedAtomically('abc', bytes)).rejects.toThrow('already exists');
});
