/*
 * Opens each PDF in a renderer of its own under a random session id, and hands out drawn pages as
 * PNG files in the cache. The map of renderers decides which sessions are open: closing one ends
 * its renderer and deletes its pages.
 */
import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { ApplicationHost } from '../applicationHost';
import type { Keep } from '../parts';
import { type Renderer, startRenderer } from './renderer';

/** Stands in for the native module that draws the pages of a PDF. */
export function createDocumentPdf(keep: Keep, folder: string, host: ApplicationHost) {
  const isInstalled = keep('hasPdfModule', true);
  const pages = join(folder, 'cache', 'document-pdf-pages');
  const renderers = new Map<string, Renderer>();

  const close = (sessionId: string) => {
    const renderer = renderers.get(sessionId);
    // Closing an unknown session, or the same one twice, does nothing.
    if (!renderer) return;
    renderer.end();
    renderers.delete(sessionId);
    rmSync(join(pages, sessionId), { recursive: true, force: true });
  };
  const service: PhoneServices['documentPdf'] = {
    async open(uri) {
      const bytes = readFileSync(fileURLToPath(uri));
      const sessionId = randomUUID();
      const renderer = startRenderer();
      // Entered before the PDF is read, so that a failed opening, or an application that ends
      // meanwhile, finds the renderer and ends it.
      renderers.set(sessionId, renderer);
      try {
        const { pageCount } = await renderer.open(bytes);
        const sha256 = createHash('sha256').update(bytes).digest('hex');
        return { sessionId, sha256, byteLength: bytes.length, pageCount };
      } catch (error) {
        close(sessionId);
        throw error;
      }
    },
    async render(sessionId, page, wantedWidth) {
      const drawn = await renderers.get(sessionId)?.render(page, wantedWidth);
      // Looked up again after the wait: a session closed during the drawing must not get back the
      // folder that close has removed.
      if (!drawn || !renderers.has(sessionId)) throw new Error('The PDF is closed');
      const own = join(pages, sessionId);
      // Only the latest drawing of a session stays on disk, so the uri of an earlier page stops
      // working here.
      rmSync(own, { recursive: true, force: true });
      mkdirSync(own, { recursive: true });
      const path = join(own, `${randomUUID()}.png`);
      writeFileSync(path, drawn.png);
      return { page, uri: pathToFileURL(path).href, width: drawn.width, height: drawn.height };
    },
    close: async (sessionId) => close(sessionId),
  };
  return {
    service,
    applicationEnded: () => [...renderers.keys()].forEach(close),
    control: {
      isInstalled: () => isInstalled.value,
      setInstalled(next: boolean) {
        isInstalled.set(next);
        host.push({ hasPdfModule: next });
      },
    },
  };
}
