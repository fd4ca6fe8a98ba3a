import { concatBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { type FileAddress, files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { removePlainCopy, writePlainCopy } from './plainCopies';
import { HAS_SEALED, openBytes, sealBytes } from './seal';

/** No photo or recording begins like this. */
const MARK = utf8ToBytes('sealed file v1: ');

const isMarked = (bytes: Uint8Array) => MARK.every((byte, place) => bytes[place] === byte);
export const isSealed = async (uri: string) => isMarked(await files.readBytes(uri, 0, MARK.length));

/** Where it lies: whoever has noted its address finds it there. */
export async function sealFile(uri: string): Promise<void> {
  if (await isSealed(uri)) return;
  const hasSealed = async () => (await keyValue.getItem(HAS_SEALED)) !== null;
  const plain = await files.readBytes(uri);
  // Another pass may have been here meanwhile.
  if (isMarked(plain)) return;
  const sealed = await sealBytes(plain, hasSealed);
  await keyValue.setItem(HAS_SEALED, 'true');
  await files.writeBytes(uri, concatBytes(MARK, sealed));
}

/** Never rejects: what could not be sealed now is for the next time. */
export async function sealFolder(folder: string): Promise<void> {
  for (const name of await files.list(folder).catch(() => [])) await sealFile(folder + name).catch(() => undefined);
}

/** A file that was never sealed is answered as it is, and so is one that nobody can ever open: it is a damaged file. */
export async function readSealedFile(uri: string): Promise<Uint8Array> {
  const bytes = await files.readBytes(uri);
  return isMarked(bytes) ? ((await openBytes(bytes.slice(MARK.length))) ?? bytes) : bytes;
}

/** For an image or a player, which know no seals. */
export async function addressOfSealedFile(uri: string): Promise<FileAddress> {
  if (!(await isSealed(uri))) return files.addressOf(uri);
  const [, name = '', extension = ''] = /([^/]*)\.(\w+)$/.exec(uri) ?? [];
  const copy = await writePlainCopy(name, extension, await readSealedFile(uri));
  const { address, release } = await files.addressOf(copy);
  return {
    address,
    release() {
      release();
      removePlainCopy(copy).catch(() => undefined);
    },
  };
}
