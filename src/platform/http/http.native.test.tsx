/*
 * Runs the phone's `http` over the toolkit's real XMLHttpRequest, with only the native half
 * replaced. Each test starts a request, plays Android's events through `tell`, and checks the
 * answer, the error text or the calls that reached `mockAndroid`.
 */
import { http } from './http.native';

type Listener = (event: unknown[]) => void;

/** Android's half of the toolkit's own XMLHttpRequest, which tells of each request by events. */
const mockAndroid = {
  listeners: new Map<string, Listener>(),
  addListener(name: string, listener: Listener) {
    // Keeps one listener for each event name, so a later request displaces an earlier one: have
    // only one under way at a time.
    mockAndroid.listeners.set(name, listener);
    return { remove: () => mockAndroid.listeners.delete(name) };
  },
  sendRequest: jest.fn((...args: unknown[]) =>
    (args.find((one) => typeof one === 'function') as (id: number) => void)(1),
  ),
  abortRequest: jest.fn(),
};
jest.mock('react-native/Libraries/Network/RCTNetworking', () => ({
  __esModule: true,
  // Jest lifts this mock above the constant, so a getter puts off reading `mockAndroid` until it
  // is used.
  get default() {
    return mockAndroid;
  },
}));
globalThis.XMLHttpRequest = jest.requireActual('react-native/Libraries/Network/XMLHttpRequest').default;

const url = 'https://backend.invalid/';
/**
 * The leading 1 is the request id that `sendRequest` handed out; events must carry the same one.
 */
const tell = (name: string, ...event: unknown[]) => mockAndroid.listeners.get(name)?.([1, ...event]);
const head = () =>
  tell('didReceiveNetworkResponse', 200, { 'Content-Length': '2', Date: 'Thu, 01 Jan 2026 00:00:00 GMT' }, url);

test('a whole answer comes with its headers, and bytes are sent with a type', async () => {
  const answer = http.requestBytes({ method: 'PUT', url, body: new Uint8Array([1]), expectedLength: 2 });
  // Needs no await before it: the request runs synchronously as far as `xhr.send`, so the
  // listeners are already there.
  head();
  tell('didReceiveNetworkData', 'AP8=');
  tell('didCompleteNetworkResponse', null);
  expect(await answer).toMatchObject({
    ok: true,
    headers: { date: 'Thu, 01 Jan 2026 00:00:00 GMT' },
    bytes: new Uint8Array([0, 255]),
  });
  expect(mockAndroid.sendRequest.mock.lastCall).toContainEqual({ 'content-type': 'application/octet-stream' });
});

test('an answer that breaks off in its body is a failure of the network', async () => {
  const answer = http.request({ method: 'GET', url });
  head();
  tell('didReceiveNetworkIncrementalData', '{', 1, 2);
  tell('didCompleteNetworkResponse', 'unexpected end of stream', false);
  await expect(answer).rejects.toThrow('Network request failed');
});

test('another length than the expected one ends the download', async () => {
  const answer = http.requestBytes({ method: 'GET', url, expectedLength: 3 });
  head();
  await expect(answer).rejects.toThrow('Unexpected content length');
  expect(mockAndroid.abortRequest).toHaveBeenCalledWith(1);
});

test('a slow upload has time as long as something moves', async () => {
  jest.useFakeTimers();
  const ended = jest.fn();
  const upload = http.request({ method: 'POST', url, body: new Uint8Array(3), timeoutMs: 1000 }).catch(ended);
  for (const sent of [1, 2, 3]) {
    // Each wait stays under the limit of 1000, but together they make 2700: without a new count
    // after each part, the second wait would end the upload.
    await jest.advanceTimersByTimeAsync(900);
    tell('didSendNetworkData', sent, 3);
  }
  expect(ended).not.toHaveBeenCalled();
  await jest.advanceTimersByTimeAsync(1000);
  await upload;
  expect(ended).toHaveBeenCalledWith(new Error('Request timeout'));
  jest.useRealTimers();
});
