/*
 * Connects the application's requests, web sockets and network status to the simulated phone's
 * network. Addresses that the bundle was built with are first led to the backend of the phone's
 * environment. Requests and sockets are kept under the ids that the application chose; results go
 * back as events that carry the same id. When the process ends, whatever is still in the two maps
 * is aborted or closed.
 */
import { fetchTransport } from '@/platform/http/fetchTransport';
import type { NetworkState } from '@/platform/network/network.types';
import { overPhoneNetwork, socketOverPhoneNetwork } from '@/platform/simulated/connection';
import { simulatedNetwork } from '@/platform/simulated/network';
import type { WebSocketConstructor } from '@/platform/webSocket/webSocket.types';
import { type Modules, nothing, type Process } from '../parts';

/** The bundle is built for an address that nobody can own. The simulated phone leads it to the backend. */
const BUILT_FOR = /^(http|ws)s:\/\/backend\.invalid/;

/** The library reads the network on the main thread, which starts the application meanwhile. Until then it answers this. */
const NOT_YET_READ = { type: 'unknown', isConnected: false, isInternetReachable: false, details: {} };
const MAIN_THREAD_IS_BUSY_MS = 300;

interface Body {
  string?: string;
  base64?: string;
}

export function networkModules({ link, clock, emit, outside }: Process): Modules {
  const backend = () => link.state.device.environment.EXPO_PUBLIC_CONVEX_URL;
  // Keeps the kind of scheme and takes the rest from the backend. For a wss address the pattern
  // captures "ws", which replaces the leading "http" of the backend's URL: https becomes wss, and
  // http becomes ws. Other addresses pass unchanged.
  const actual = (url: string) => url.replace(BUILT_FOR, (_, scheme) => backend()!.replace(/^http/, scheme));
  const transport = overPhoneNetwork(fetchTransport, backend);
  const Socket = socketOverPhoneNetwork(WebSocket as WebSocketConstructor);
  const requests = new Map<number, AbortController>();
  const sockets = new Map<number, InstanceType<WebSocketConstructor>>();
  const network = simulatedNetwork(() => link);
  const stateOf = ({ isExpensive, ...state }: NetworkState) => ({
    ...state,
    details: state.isConnected ? { isConnectionExpensive: isExpensive } : null,
  });
  // Moves from 'nothing' through 'being read' to 'all'. A change of the phone's network leads to
  // 'all' at once, without waiting for the timer.
  let whatIsRead: 'nothing' | 'being read' | 'all' = 'nothing';
  const tell = (state: NetworkState) => {
    whatIsRead = 'all';
    emit('netInfo.networkStatusDidChange', stateOf(state));
  };
  link.onState('network', tell);

  outside.ending.addEventListener('abort', () => {
    for (const abort of requests.values()) abort.abort();
    for (const socket of sockets.values()) socket.close();
  });

  return {
    Networking: {
      sendRequest(
        method: 'GET',
        address: string,
        id: number,
        headers: [string, string][],
        { string, base64 }: Body = {},
        kind: string,
      ) {
        const abort = new AbortController();
        requests.set(id, abort);
        // Binary bodies arrive as base64 and take precedence over text; with neither, the request
        // has no body.
        const bytes = base64 === undefined ? undefined : new Uint8Array(Buffer.from(base64, 'base64'));
        const request = { method, headers: Object.fromEntries(headers), body: bytes ?? string, signal: abort.signal };
        const end = (error: string | null) => {
          // Deleting the id succeeds once, so a request reports its end at most once, and not at
          // all after abortRequest.
          if (requests.delete(id)) emit('didCompleteNetworkResponse', [id, error, false]);
        };
        // The application is told the address that it asked for, not the one that was really
        // called.
        transport({ ...request, url: actual(address) }, 'bytes', ({ status, headers: received }) =>
          emit('didReceiveNetworkResponse', [id, status, received, address]),
        ).then(
          ({ body }) => {
            if (!requests.has(id)) return;
            // Text goes over as it is, other kinds as base64, since the event carries a string.
            emit('didReceiveNetworkData', [id, Buffer.from(body).toString(kind === 'text' ? 'utf8' : 'base64')]);
            end(null);
          },
          (error) => end(String(error)),
        );
      },
      abortRequest(id: number) {
        const abort = requests.get(id);
        // Forgotten before it is aborted: the rejection that follows then finds no id and emits
        // nothing.
        requests.delete(id);
        abort?.abort();
      },
      clearCookies: (done: (hadSome: boolean) => void) => done(false),
    },
    WebSocketModule: {
      connect(url: string, _protocols: unknown, _options: unknown, id: number) {
        const socket = new Socket(actual(url));
        sockets.set(id, socket);
        const tell = (event: string, data: object) => emit(event, { id, ...data });
        socket.addEventListener('open', () => tell('websocketOpen', { protocol: '' }));
        socket.addEventListener('message', ({ data }) =>
          tell('websocketMessage', { type: 'text', data: String(data) }),
        );
        socket.addEventListener('close', ({ code, reason }) => tell('websocketClosed', { code, reason }));
        socket.addEventListener('error', () => tell('websocketFailed', { message: 'The connection failed' }));
      },
      send: (text: string, id: number) => sockets.get(id)?.send(text),
      close: (code: number, reason: string, id: number) => sockets.get(id)?.close(code, reason),
    },
    RNCNetInfo: {
      async getCurrentState() {
        if (whatIsRead === 'all') return stateOf(await network.fetch());
        // The first question alone starts the timer. Questions during the next 300 ms get the same
        // unknown state, and the real one follows as an event.
        if (whatIsRead === 'nothing') clock.setTimeout(() => tell(link.state.network), MAIN_THREAD_IS_BUSY_MS);
        whatIsRead = 'being read';
        return NOT_YET_READ;
      },
      configure: nothing,
    },
  };
}
