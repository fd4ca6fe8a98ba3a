import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from './atomicWrite';

/** Linux takes 255 bytes, and a text on its way has two endings. */
const LONGEST_FILE_NAME = 235;

/** One file a key. Keys beyond what a file name takes are not in use anywhere and are refused. */
export class FolderOfTexts {
  constructor(private readonly folder: () => string) {}

  read(key: string): string | null {
    try {
      return readFileSync(this.path(key), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
  }

  write(key: string, value: string): void {
    mkdirSync(this.folder(), { recursive: true });
    writeFileAtomically(this.path(key), value);
  }

  remove(key: string): void {
    rmSync(this.path(key), { force: true });
  }

  keys(): string[] {
    mkdirSync(this.folder(), { recursive: true });
    return readdirSync(this.folder())
      .filter((name) => name.endsWith('.txt'))
      .map((name) => decodeURIComponent(name.slice(0, -'.txt'.length)));
  }

  private path(key: string): string {
    const name = encodeURIComponent(key).replace(/\*/g, '%2A').replace(/\./g, '%2E');
    if (name.length > LONGEST_FILE_NAME) throw new Error('Key is too long for this store');
    return join(this.folder(), `${name}.txt`);
  }
}
