/*
 * Connects the vault to the phone's files, secure store and cipher behind one interface, which
 * another implementation can replace. Stored addresses pass through inCurrentContainer before a
 * file is read or deleted. A new sealed file is written under a pending name first and then moved.
 */
import { type CryptoPort, crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { secureStore } from '#platform/secureStore';
import { openAesGcm } from '@/platform/crypto/openAesGcm';
import { readSealedFile } from '@/platform/sealedFiles';
import { inCurrentContainer } from '@/utils/currentContainer';
import { lastingSecret } from '@/utils/lastingSecret';

export interface MediaVaultDependencies {
  readBytes(uri: string): Promise<Uint8Array>;
  /** Answers the file's address. */
  writeEncryptedAtomically(name: string, bytes: Uint8Array): Promise<string>;
  deleteFile(uri: string): Promise<void>;
  getSecret(name: string): Promise<string | null>;
  setSecret(name: string, value: string): Promise<void>;
  randomBytes(count: number): Uint8Array;
  sha256(bytes: Uint8Array): Promise<string>;
  encryptAesGcm: CryptoPort['encryptAesGcm'];
  openAesGcm: typeof openAesGcm;
}

const FOLDER = 'mobile-agent-media-v1/';
const secret = (name: string) => lastingSecret(secureStore, name, 'kestrane.mobile.agent.media.v1');
/**
 * Looks for the folder and not for files in it, so it can stay true after the last sealed file is
 * removed. The folder is made before the first file is written.
 */
const hasSealedMedia = () => files.exists((files.documentsDirectory() ?? '') + FOLDER);

export const vaultOfThisPhone: MediaVaultDependencies = {
  // The camera's photos come sealed already, for nobody knows yet whose row they will have.
  readBytes: (uri) => readSealedFile(inCurrentContainer(uri)),
  deleteFile: (uri) => files.remove(inCurrentContainer(uri)),
  async writeEncryptedAtomically(name, bytes) {
    const documents = files.documentsDirectory();
    if (!documents) throw new Error('media directory is unavailable');
    await files.makeDirectory(documents + FOLDER);
    // The name abc gives abc.encrypted, and abc.encrypted.pending while it is being written.
    const uri = `${documents}${FOLDER}${name}.encrypted`;
    const pending = `${uri}.pending`;
    // Writing and moving both replace what is there.
    if ((await files.exists(pending)) || (await files.exists(uri))) {
      throw new Error('media encrypted file already exists');
    }
    await files.writeBytes(pending, bytes);
    // The final name appears only after the write has finished, so a process killed during the
    // write leaves no partial file under it.
    await files.move(pending, uri);
    return uri;
  },
  getSecret: (name) => secret(name).read(hasSealedMedia),
  setSecret: (name, value) => secret(name).write(value),
  randomBytes: (count) => crypto.randomBytes(count),
  sha256: (bytes) => crypto.sha256(bytes),
  encryptAesGcm: (plain, parameters) => crypto.encryptAesGcm(plain, parameters),
  openAesGcm,
};
