/*
 * Bundles the kit's script once, then serves page, script and phone from one port. The phone
 * server is attached to the HTTP server before that starts to listen, so the page can reach its
 * phone under its own host. Closing goes the other way round: first the phone, then the
 * connections, then the server.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { createPhoneServer, type PhoneServer } from '../phone/server';
import { bundleKit } from './bundle';

const PAGE = `<!doctype html>
<html lang="ro">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>Orvanta · kit</title>
    <style>
      html, body { margin: 0; background: #070b0a; color-scheme: dark; font-synthesis: none; }
      /* As on a phone, where a finger that drags selects no text: a browser takes the drag away for it. */
      body { user-select: none; }
    </style>
  </head>
  <body>
    <div id="root"></div>
    <script src="/page.js"></script>
  </body>
</html>`;

/** Where a page goes whose phone serves another one now. */
const CLOSED = `<!doctype html><meta charset="utf-8" /><title>Orvanta · kit</title><a href="/">Open the page again</a>`;

export interface KitServer {
  /** Takes "?text=2" for a phone with texts twice as large. */
  address: string;
  phone: PhoneServer['phone'];
  close(): Promise<void>;
}

/** Serves the page of the screens' pieces, with a phone of its own, to this machine only. */
export async function createKitServer(port = 0): Promise<KitServer> {
  const script = await bundleKit();
  const server = createServer((request, response) => {
    // The base only makes a relative path parseable. Since the query is left out, "/?text=2" still
    // gets the page.
    const { pathname } = new URL(request.url ?? '/', 'http://kit');
    const isScript = pathname === '/page.js';
    response.setHeader('Content-Type', isScript ? 'text/javascript; charset=utf-8' : 'text/html; charset=utf-8');
    // Any path but these two gets the page itself, with status 200.
    response.end(isScript ? script : pathname === '/closed.html' ? CLOSED : PAGE);
  });
  const phoneServer = await createPhoneServer({ folder: newTemporaryPhoneFolder(), server });
  // A port that is taken rejects here. Port 0 lets the system choose a free one, which is why the
  // address asks the server for its port.
  await new Promise<void>((listening, fail) => {
    server.once('error', fail);
    server.listen(port, '127.0.0.1', listening);
  });
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    phone: phoneServer.phone,
    async close() {
      await phoneServer.close();
      // server.close waits for open connections to end, and a browser may keep one open.
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
}
