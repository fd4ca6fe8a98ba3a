import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { MessageToPhone } from '@/platform/simulated/protocol';
import { decode, encode } from '@/platform/simulated/wire';
import { createChain } from '@/utils/async';
import { startHeadless } from '../headless';
import { createPhone, type Phone, type PhoneOptions } from './index';
import { servePanel } from './panelLink';

export interface PhoneServerOptions extends Pick<PhoneOptions, 'folder' | 'startsAt'> {
  /** What runs when the phone has work for the application while it is closed; the application itself when absent. */
  headlessApplication?: string;
  /** Serves the phone on a server that exists, at its paths below "/phone"; else a server of its own is opened. */
  server?: Server;
  /** Of the own server; any free one when absent. */
  port?: number;
  /** Pages of other origins that may drive the phone, e.g. a development server's. */
  pageOrigins?: readonly string[];
}

export interface PhoneServer {
  phone: Phone;
  /** For ORVANTA_PHONE_URL and for the page. */
  applicationAddress: string;
  panelAddress: string;
  close(): Promise<void>;
}

const LOOPBACK = '127.0.0.1';
const LOOPBACK_NAMES = new Set([LOOPBACK, 'localhost', '[::1]']);
const APPLICATION_PATH = '/phone';
const PANEL_PATH = '/phone/panel';
const END_LIMIT_MS = 1_000;

/** Programs of this machine send no origin; a page does, and must be one of ours under a name of this machine. */
export function isOwnPage({ headers }: Pick<IncomingMessage, 'headers'>, pageOrigins: readonly string[]): boolean {
  if (!LOOPBACK_NAMES.has((headers.host ?? '').replace(/:\d+$/, ''))) return false;
  const { origin } = headers;
  return origin === undefined || origin === `http://${headers.host}` || pageOrigins.includes(origin);
}

function ended(socket: WebSocket): Promise<void> {
  return new Promise((done) => {
    const limit = setTimeout(() => socket.terminate(), END_LIMIT_MS);
    socket.once('close', () => {
      clearTimeout(limit);
      done();
    });
    socket.close();
  });
}

/** Starts a simulated phone that a browser, a headless application and a panel can reach, all on this machine. */
export async function createPhoneServer(options: PhoneServerOptions): Promise<PhoneServer> {
  const { server = createServer(), pageOrigins = [] } = options;
  const phone = createPhone({ ...options, startApplication: () => startWithoutScreen() });
  phone.switchOn();
  const sockets = new WebSocketServer({ noServer: true });
  const oneAfterTheOther = createChain();
  let headless: { end(): Promise<void>; endJavaScript(): void; attached(): void } | null = null;

  const startWithoutScreen = async () => {
    const { folder, headlessApplication: application } = options;
    const { environment: settings } = phone.control.device.state();
    const started = await startHeadless({ folder, address: address() + APPLICATION_PATH, application, settings });
    const exited = new Promise<void>((done) => started.once('exit', () => done()));
    const end = async () => {
      started.kill('SIGKILL');
      await exited;
    };
    const endJavaScript = () => void started.kill('SIGSTOP');
    await new Promise<void>((attached, fail) => {
      headless = { end, endJavaScript, attached };
      void exited.then(() => fail(new Error('The application ended before it had started')));
    });
  };
  const welcome = (socket: WebSocket, hasScreen: boolean) =>
    oneAfterTheOther(async () => {
      const { end, endJavaScript } = (!hasScreen && headless) || { end: () => ended(socket) };
      if (!hasScreen && phone.control.application.hasScreen()) {
        // The worker opened the application while this process started. Android has only one, which gets the work.
        headless?.attached();
        return end();
      }
      await phone.endRunningApplication();
      if (socket.readyState !== socket.OPEN) return;
      const session = phone.attach({
        hasScreen,
        isElsewhere: true,
        send: (message) => socket.send(encode(message)),
        end,
        endJavaScript,
      });
      socket.on('message', (text) => session.receive(decode<MessageToPhone>(String(text))));
      socket.on('close', () => session.closed());
      socket.send(encode({ welcome: session.state }));
      if (!hasScreen) headless?.attached();
    });

  const onUpgrade = (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://phone');
    if (pathname !== APPLICATION_PATH && pathname !== PANEL_PATH) {
      if (!options.server) stream.destroy();
      return;
    }
    if (!isOwnPage(request, pageOrigins)) {
      // A page can be gone before it is refused, which must not end the phone.
      stream.on('error', () => stream.destroy());
      stream.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, stream, head, (socket) => {
      if (pathname === PANEL_PATH) servePanel(phone, socket);
      else void welcome(socket, searchParams.get('screen') !== 'no');
    });
  };
  server.on('upgrade', onUpgrade);
  if (!options.server) {
    await new Promise<void>((listening, fail) => {
      server.once('error', fail);
      server.listen(options.port ?? 0, LOOPBACK, listening);
    });
  }
  const address = () => `ws://${LOOPBACK}:${(server.address() as AddressInfo).port}`;

  return {
    phone,
    get applicationAddress() {
      return address() + APPLICATION_PATH;
    },
    get panelAddress() {
      return address() + PANEL_PATH;
    },
    async close() {
      await phone.switchOff();
      server.off('upgrade', onUpgrade);
      for (const socket of sockets.clients) socket.terminate();
      if (!options.server) await new Promise((closed) => server.close(closed));
    },
  };
}
