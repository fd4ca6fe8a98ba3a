/*
 * Native modules of the linked packages for maps, NFC, safe areas, gestures and Sentry. Map packs,
 * tags and crash reports are passed to the phone's services; much of the rest answers with fixed
 * values or does nothing. NFC calls take a callback with the error first, which answer derives
 * from a promise. The tag that was found last is shared: requestTechnology stores it and getTag
 * reads it, so the application has to call them in that order.
 */
import type { MapPackRequest } from '@/platform/mapPacks/mapPacks.types';
import type { NfcReader } from '@/platform/nfc/nfc.types';
import { type Modules, nothing, type Process, quiet } from '../parts';
import { FRAME, INSETS } from '../renderer';

/** Their views draw nothing here, and nobody asks their modules for anything. */
const OF_VIEWS = [
  'MLRNGeoJSONSourceModule',
  'MLRNImagesModule',
  'MLRNLocationModule',
  'MLRNMapViewModule',
  'MLRNStaticMapModule',
  'MLRNVectorSourceModule',
  'RNSModule',
  'RNSVGRenderableModule',
  'RNSVGSvgViewModule',
];

type Done = (error: string | null, value?: unknown) => void;

/** Packages that React Native links, in place of Expo. */
export function packageModules({ link, enter }: Process): Modules {
  const { nfc, mapPacks, records } = link.services;
  // Both outcomes go through enter, because the callback is the application's code. A failure
  // passes its message alone and leaves the value undefined.
  const answer = (work: Promise<unknown>, done: Done) => {
    work.then(
      enter((value) => done(null, value)),
      enter((error: Error) => done(error.message)),
    );
  };
  // Stays null until a request has found a tag; getTag then answers null instead of a tag.
  let tag: Awaited<ReturnType<NfcReader['requestTag']>> = null;
  const subscribe = () => ({ remove: nothing });

  return {
    ...Object.fromEntries(OF_VIEWS.map((name) => [name, {}])),
    MLRNCameraModule: { setStop: async () => undefined },
    MLRNLogModule: { setLogLevel: nothing, onLog: subscribe },
    MLRNNetworkModule: { setConnected: nothing },
    MLRNTransformRequestModule: quiet(`addUrlTransform removeUrlTransform clearUrlTransforms addUrlSearchParam
      removeUrlSearchParam clearUrlSearchParams addHeader removeHeader clearHeaders`),
    MLRNOfflineModule: {
      async getPacks() {
        const packs = await mapPacks.list();
        return packs.map(({ id, metadata }) => ({ id, bounds: [], metadata: JSON.stringify(metadata) }));
      },
      async createPack({ mapStyle, metadata, ...area }: MapPackRequest & { mapStyle: string; metadata: unknown }) {
        // The id of the new pack is found by comparison: if the list held a and b before and holds
        // a, b and c afterwards, the answer is c. This relies on the pack being listed once create
        // has settled.
        const known = new Set((await mapPacks.list()).map(({ id }) => id));
        // Metadata arrives as JSON text. It is stored parsed, and handed back below as the text
        // that came, which is also the form that getPacks gives.
        await mapPacks.create({ ...area, styleUrl: mapStyle, metadata: JSON.parse(String(metadata)) });
        const { id } = (await mapPacks.list()).find((pack) => !known.has(pack.id))!;
        return { id, bounds: area.bounds, metadata };
      },
      deletePack: mapPacks.delete,
      getPackStatus: mapPacks.status,
      setPackObserver: async () => true,
      setTileCountLimit: (limit: number) => void mapPacks.setTileCountLimit(limit),
      onProgress: subscribe,
      onError: subscribe,
    },
    NfcManager: {
      onDiscoverTag: subscribe,
      onDiscoverBackgroundTag: subscribe,
      onSessionClosed: subscribe,
      onStateChanged: subscribe,
      isSupported: (_technology: string, done: Done) => answer(nfc.isSupported(), done),
      start: (done: Done) => answer(nfc.start(), done),
      hasTagEventRegistration: (done: Done) => done(null, false),
      registerTagEvent: (_options: object, done: Done) => done(null),
      unregisterTagEvent: (done: Done) => done(null),
      isEnabled: (done: Done) => answer(nfc.isEnabled(), done),
      requestTechnology(technologies: string[], _options: object, done: Done) {
        // The tag is stored before the promise settles, so it is there when the callback runs. The
        // technology named in the answer is the first that was asked for.
        const found = nfc.requestTag().then((next) => {
          tag = next;
          return technologies[0];
        });
        answer(found, done);
      },
      getTag: (_readsNdef: boolean, done: Done) =>
        answer(Promise.resolve(tag && { id: tag.id, techTypes: tag.technologies }), done),
      // The library itself waits until the reader has let go.
      cancelTechnologyRequest(done: Done) {
        void nfc.cancelRequest();
        done(null);
      },
      goToNfcSetting: (done: Done) => answer(nfc.openSettings(), done),
    },
    RNCSafeAreaContext: { getConstants: () => ({ initialWindowMetrics: { frame: FRAME, insets: INSETS } }) },
    RNGestureHandlerModule: {
      install: () => true,
      ...quiet('createGestureHandler attachGestureHandler updateGestureHandler dropGestureHandler flushOperations'),
    },
    RNSentry: {
      fetchNativeRelease: async () => null,
      fetchNativeSdkInfo: async () => null,
      fetchNativeDeviceContexts: async () => ({}),
      fetchModules: async () => '{}',
      initNativeSdk: async () => true,
      /** Lines of text: what the envelope is, what its next part is, and that part. */
      async captureEnvelope(base64: string) {
        // For the lines envelope header, {"type":"event"}, event, the line at 1 matches and the
        // line at 2 is recorded as a crash. The line at 0 is skipped, and an empty line counts as
        // {}, so a line break at the end does no harm.
        const lines = Buffer.from(base64, 'base64').toString().split('\n');
        for (const [at, line] of lines.entries()) {
          if (at > 0 && JSON.parse(line || '{}').type === 'event') await records.crash(JSON.parse(lines[at + 1]!));
        }
      },
      ...quiet(`setUser setTag setExtra setContext addBreadcrumb clearBreadcrumbs enableNativeFramesTracking
        disableNativeFramesTracking`),
    },
  };
}
