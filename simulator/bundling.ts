import { type BuildOptions, build, type OutputFile, stop } from 'esbuild';

let running = 0;

/**
 * Answers the files that these options make. The bundler's own process ends with the last of them: each test file would
 * leave one behind.
 */
export async function bundled(options: BuildOptions): Promise<OutputFile[]> {
  running += 1;
  try {
    return (await build({ ...options, bundle: true, write: false, logLevel: 'silent' })).outputFiles;
  } finally {
    running -= 1;
    if (running === 0) await stop();
  }
}
