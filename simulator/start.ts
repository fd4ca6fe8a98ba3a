import { rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type Backend, createBackend } from './backend';
import { readAgentOutboxes } from './panel/agentOutboxes';
import { forwardRequest, forwardSocket } from './panel/forward';
import { readLedger } from './panel/ledger';
import { buildPanelPages, type Page, readApplicationPages } from './panel/pages';
import type { PhoneControl } from './phone';
import { deviceFacts } from './phone/deviceFacts';
import { createPhoneServer } from './phone/server';
import { answerTileService } from './tiles';

export { DEMONSTRATION } from './backend';

export interface SimulatorOptions {
  /** Keeps the phone and the backend over a restart. Nobody else uses it while the port is taken. */
  folder: string;
  /** Any free one when left out. */
  port?: number;
  /** Forgets what the folder held before. */
  isFresh?: boolean;
  /** The instant at which a new phone is switched on; the present one when left out. */
  startsAt?: number;
  /** What runs while the application is closed; the application itself when left out. */
  headlessApplication?: string;
}

export interface Simulator {
  /** The application, on the whole page. */
  address: string;
  /** The phone beside its controls. */
  panelAddress: string;
  phone: PhoneControl;
  backend: Backend;
  /** A page that opens a new sign-in link on the phone. */
  createSignInAddress(workerId: string): string;
  close(): Promise<void>;
}

const LOOPBACK = '127.0.0.1';
const TILES_PATH = '/tiles';
const SIGN_IN_PATH = '/panel/sign-in';

const PHONE_READINGS: Record<string, (phoneFolder: string) => Promise<unknown>> = {
  '/panel/ledger': readLedger,
  '/panel/outboxes': readAgentOutboxes,
};

export const signInLink = (token: string) => `kestrane://login?token=${token}`;

/** Serves the application, its phone, the development backend and the panel at one address of this machine. */
export async function startSimulator({
  folder,
  port = 0,
  isFresh = false,
  startsAt,
  headlessApplication,
}: SimulatorOptions): Promise<Simulator> {
  const server = createServer();
  await new Promise<void>((listening, fail) => {
    server.once('error', fail);
    server.listen(port, LOOPBACK, listening);
  });
  const host = `${LOOPBACK}:${(server.address() as AddressInfo).port}`;
  const address = `http://${host}`;

  if (isFresh) rmSync(folder, { recursive: true, force: true });
  const phoneFolder = join(folder, 'phone');
  const phoneServer = await createPhoneServer({ folder: phoneFolder, server, startsAt, headlessApplication });
  const phone = phoneServer.phone.control;
  phone.device.set({
    environment: {
      ...deviceFacts().environment,
      EXPO_PUBLIC_CONVEX_URL: address,
      EXPO_PUBLIC_PRODUCTION_CONVEX_URL: address,
      EXPO_PUBLIC_MAP_TILE_BASE: address + TILES_PATH,
    },
  });
  const backend = await createBackend({
    folder: join(folder, 'backend'),
    clock: phone.time,
    publicAddress: address,
    deliverPush: (message) => void phone.notifications.push(message),
  });
  const backendAddress = new URL(backend.address);
  phoneServer.phone.onTimeMoved(backend.timeMoved);

  let panel: Promise<Map<string, Page>> | null = null;
  let application: Map<string, Page> | null = null;
  const signInTokens = new Set<string>();

  async function findPage(path: string): Promise<Page | undefined> {
    application ??= readApplicationPages();
    if (path === '/') return application.get('/index.html');
    panel ??= buildPanelPages();
    return application.get(path) ?? (await panel).get(path);
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? '/', address);
    const send = ({ type, body }: Page) => response.setHeader('Content-Type', type).end(body);
    const redirect = (location: string) => response.writeHead(302, { Location: location }).end();
    // The panel's buttons must not be pressed through a page that shows it in a frame.
    response.setHeader('Content-Security-Policy', "frame-ancestors 'self'");
    response.setHeader('Cache-Control', 'no-cache');
    // The application learns the server's time from any of its pages.
    response.setHeader('Date', new Date(phone.time.now()).toUTCString());

    // One name alone, so that no other page can pass for this one; "localhost" leads here as well.
    if (request.headers.host !== host) return void redirect(address + pathname);
    const page = await findPage(pathname);
    if (page) return void send(page);
    if (pathname.startsWith(`${TILES_PATH}/`)) {
      const answer = answerTileService(address + TILES_PATH, pathname.slice(TILES_PATH.length));
      return void (answer ? send(answer) : response.writeHead(404).end());
    }
    const read = PHONE_READINGS[pathname];
    if (read) {
      const reading = await read(phoneFolder).catch((error) => ({ error: String(error) }));
      return void send({ type: 'application/json', body: JSON.stringify(reading) });
    }
    const token = searchParams.get('token') ?? '';
    if (pathname === SIGN_IN_PATH && signInTokens.has(token)) {
      await phone.application.kill();
      phone.application.openLink(signInLink(token));
      return void redirect('/panel');
    }
    const isRoute = request.method === 'GET' && request.headers.accept?.includes('text/html');
    if (isRoute) return void send((await findPage('/'))!);
    forwardRequest(backendAddress, request, response);
  }

  server.on('request', (request, response) => {
    serve(request, response).catch((error) => {
      console.error(error);
      response.destroy();
    });
  });
  server.on('upgrade', (request, socket, head) => {
    if (!request.url?.startsWith('/phone')) forwardSocket(backendAddress, request, socket, head);
  });

  return {
    address,
    panelAddress: `${address}/panel`,
    phone,
    backend,
    createSignInAddress(workerId) {
      const token = backend.controls.createSignInLink({ workerId });
      signInTokens.add(token);
      return `${address}${SIGN_IN_PATH}?token=${token}`;
    },
    async close() {
      await phoneServer.close();
      await backend.close();
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
}
