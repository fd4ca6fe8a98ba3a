import { crypto } from '#platform/crypto';
import { files } from '#platform/files';

const FOLDER = 'mobile-agent-view-v1';
const MAX_NAME_CHARS = 120;

function folder(): string {
  const cache = files.cacheDirectory();
  if (!cache) throw new Error('media_cache_directory_unavailable');
  return `${cache}${FOLDER}/`;
}

/** Images and players know no seals. Whoever shows one of these copies removes it. */
export async function writePlainCopy(name: string, extension: string, bytes: Uint8Array): Promise<string> {
  const uri = `${folder()}${name.replace(/[^\w-]/g, '_').slice(0, MAX_NAME_CHARS)}.${crypto.randomUuid()}.${extension}`;
  await files.makeDirectory(folder());
  await files.writeBytes(uri, bytes);
  return uri;
}

export async function removePlainCopy(uri: string): Promise<void> {
  if (uri.includes(`/${FOLDER}/`)) await files.remove(uri);
}

/** A process that was killed has left its copies behind, and the next worker must not find them. */
export const clearPlainCopies = async () => files.remove(folder());
