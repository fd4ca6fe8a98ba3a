import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { Plugin } from 'esbuild';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import { bundled } from '../bundling';

const { fingerprint } = require('../../tools/run') as { fingerprint(sources: readonly string[]): string };

const ROOT = resolve(__dirname, '../..');
const BUNDLES = join(ROOT, 'node_modules/.cache/orvanta');

const SOURCES = [
  'src',
  'simulator',
  'tools',
  'app.json',
  'package.json',
  'package-lock.json',
  'patches',
  'tsconfig.json',
];

/** They find what they need, as native bindings, beside their own files. */
const UNBUNDLED = ['@journeyapps/sqlcipher', '@napi-rs/canvas', 'esbuild', 'expo/config-plugins', 'playwright-core'];

/** Simulator and tools read files beside their sources, and the bundle lies elsewhere. */
const keepFolders: Plugin = {
  name: 'keep-folders',
  setup: ({ onLoad }) =>
    onLoad({ filter: /[\\/](simulator|tools)[\\/].*\.[jt]s$/ }, ({ path }) => ({
      contents: readFileSync(path, 'utf8').replaceAll('__dirname', JSON.stringify(dirname(path))),
      loader: 'ts',
    })),
};

/** What hooks of screens import, for a process that draws none. */
const WITHOUT_SCREEN = {
  'expo-router': join(__dirname, 'withoutScreen/router'),
  'react-native': join(__dirname, 'withoutScreen/reactNative.ts'),
};

const built = new Map<string, Promise<string>>();

/** Makes one file of a program, so that a process starts it in a fraction of a second. Made anew when a source has changed. */
export function bundleForNode(name: string, source: string): Promise<string> {
  const id = `${name}-${createHash('sha256').update(source).digest('hex').slice(0, 12)}`;
  const found = built.get(id) ?? bundle(id, source);
  built.set(id, found);
  return found;
}

async function bundle(id: string, source: string): Promise<string> {
  const [starter, path] = [join(BUNDLES, `${id}.js`), join(BUNDLES, `${id}.program.js`)];
  const firstLine = `// ${ROOT} ${fingerprint(SOURCES)}\n`;
  if (existsSync(path) && readFileSync(path, 'utf8').startsWith(firstLine)) return starter;
  const [program] = await bundled({
    stdin: { contents: source, resolveDir: ROOT, sourcefile: `${id}.ts`, loader: 'ts' },
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    external: UNBUNDLED,
    alias: WITHOUT_SCREEN,
    plugins: [keepFolders],
    banner: { js: firstLine.trim() },
  });
  mkdirSync(BUNDLES, { recursive: true });
  const runner = join(__dirname, 'compiledOnce.js');
  writeFileAtomically(starter, `require(${JSON.stringify(runner)})(module, ${JSON.stringify(path)});`);
  writeFileAtomically(path, program!.text);
  return starter;
}
