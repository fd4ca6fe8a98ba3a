/*
 * Prepares in memory all that the simulator serves to a browser, as maps from a URL path to a
 * content type and a body. The application's files are read from a finished build, while the
 * panel's script and style are bundled from their sources on each call. Later changes on the disk
 * show only after another call.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { extname, join, relative, resolve } from 'node:path';
import { bundled } from '../bundling';

export interface Page {
  type: string;
  body: Uint8Array | string;
}

const ROOT = resolve(__dirname, '../..');
const APPLICATION = join(ROOT, 'dist/web');
const PANEL = join(ROOT, 'simulator/panel/page');

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.png': 'image/png',
  '.ttf': 'font/ttf',
  '.wav': 'audio/wav',
};
/**
 * An unlisted extension, or one in capitals, is served as plain bytes.
 */
const typeOf = (name: string) => TYPES[extname(name)] ?? 'application/octet-stream';

/** The application's bundle by its paths, held here so that a newer one can take its place on the disk. */
export function readApplicationPages(): Map<string, Page> {
  // Throws if the folder does not exist, so the application has to be built before.
  const files = readdirSync(APPLICATION, { withFileTypes: true, recursive: true }).filter((entry) => entry.isFile());
  return new Map(
    files.map((entry) => {
      // Older versions of Node name the entry's folder path instead of parentPath.
      const path = join(entry.parentPath ?? entry.path, entry.name);
      return [`/${relative(APPLICATION, path)}`, { type: typeOf(path), body: readFileSync(path) }];
    }),
  );
}

export async function buildPanelPages(): Promise<Map<string, Page>> {
  // Both entry points may be called panel because their outputs differ in extension. The output
  // folder is the root, so that the output paths can serve as URL paths.
  const files = await bundled({
    entryPoints: [
      { in: join(PANEL, 'index.tsx'), out: 'panel' },
      { in: join(PANEL, 'panel.css'), out: 'panel' },
    ],
    outdir: '/',
    minify: true,
    platform: 'browser',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
  });
  const pages = files.map(({ path, text }): [string, Page] => [path, { type: typeOf(path), body: text }]);
  const html = (name: string): Page => ({ type: typeOf(name), body: readFileSync(join(PANEL, name)) });
  // The panel's page is reached without an extension, so its type is taken from the file name and
  // not from the URL path.
  return new Map([...pages, ['/panel', html('panel.html')], ['/closed.html', html('closed.html')]]);
}
