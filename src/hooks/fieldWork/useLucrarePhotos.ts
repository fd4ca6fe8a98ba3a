import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { permissions } from '#platform/permissions';
import {
  type LucrarePhoto,
  type LucrarePhotoUpload,
  MAX_LUCRARE_PHOTOS,
  NO_INTERNET_FOR_PHOTOS,
  photosLeftFor,
  takingPhotoOf,
  uploadLucrarePhoto,
} from '@/services/fieldWork/tasks/lucrarePhoto';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { useEnteredDraft } from '../useEntered';
import { useStateOf } from '../useStateOf';
import { useWorkerSession } from '../useWorkerSession';

const QUALITY = 0.6;

/** The addresses of those that this process is sending, also after their screen was left. */
const underWay = new Set<string>();

export type LucrarePhotos = ReturnType<typeof useLucrarePhotos>;

/**
 * The photos of one task or issue. Each is sent as soon as it is taken, and stays part of the report until that has gone:
 * also when the screen is left before, or Android ends the application.
 */
export function useLucrarePhotos(
  taskId: string | null,
  upload: LucrarePhotoUpload = uploadLucrarePhoto,
  isOnline = phoneIsOnline,
) {
  const draft = useEnteredDraft<LucrarePhoto[]>('photos', taskId);
  const { value: photos = [] } = useStore(draft.store);
  const [error, setError] = useStateOf<string | null>(String(taskId), null);

  // What the camera answers belongs to the subject for which it was asked.
  const subject = useRef<object | null>(null);
  const { session } = useWorkerSession();
  const owner = JSON.stringify([session.workerId, taskId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was left behind is taken up once for each subject
  useEffect(() => {
    subject.current = {};
    if (taskId) void takeUpLeft();
    return () => {
      subject.current = null;
    };
  }, [draft]);

  function begin() {
    const began = subject.current;
    const isWanted = () => began !== null && subject.current === began;
    const say = (text: string | null) => isWanted() && setError(text);
    const change = (make: (photos: LucrarePhoto[]) => LucrarePhoto[]) => {
      draft.set(make(draft.store.getState().value ?? []));
    };

    async function send(uri: string): Promise<void> {
      if (underWay.has(uri)) return;
      const mark = (state: LucrarePhoto['state'], evidenceId: string | null = null) =>
        change((photos) => photos.map((one) => (one.uri === uri ? { uri, state, evidenceId } : one)));
      const release = draft.use();
      underWay.add(uri);
      say(null);
      mark('uploading');
      try {
        if (!taskId) throw new Error('no_subject');
        if (!(await isOnline())) throw new Error('no_internet');
        mark('ready', await upload({ session, taskId, fileUri: uri }));
      } catch {
        const hasNetwork = await isOnline().catch(() => true);
        mark('failed');
        say(hasNetwork ? 'Poza nu s-a trimis. Atinge-o ca să încerci din nou.' : NO_INTERNET_FOR_PHOTOS);
      } finally {
        underWay.delete(uri);
        release();
      }
    }
    return { isWanted, change, say, send };
  }

  async function add(uri: string): Promise<void> {
    const { change, send } = begin();
    await draft.load();
    change((photos) => [...photos, { uri, evidenceId: null, state: 'uploading' }]);
    await send(uri);
  }

  /** Those that were still on their way when the application ended, and what the camera has for it since. */
  async function takeUpLeft(): Promise<void> {
    const { isWanted, change, send } = begin();
    const left = photosLeftFor(owner);
    await draft.load();
    const unsent = (draft.store.getState().value ?? []).filter(({ state }) => state !== 'ready');
    for (const { uri, state } of unsent) {
      // Android empties the cache when it needs the room.
      if (!(await files.exists(uri))) change((photos) => photos.filter((one) => one.uri !== uri));
      else if (state === 'uploading') void send(uri);
    }
    const uris = await left;
    if (isWanted()) await Promise.all(uris.map(add));
  }

  const isTaking = useRef(false);
  async function capture(say: (error: string) => void): Promise<string | undefined> {
    isTaking.current = true;
    try {
      if (!(await isOnline())) say(NO_INTERNET_FOR_PHOTOS);
      else if ((await permissions.request('camera')).status !== 'granted') {
        say('Camera nu este permisă. Activează permisiunea pentru poze.');
      } else return (await takingPhotoOf(owner, () => camera.takePhoto({ quality: QUALITY })))?.uri;
    } catch {
      say('Poza nu a putut fi făcută. Încearcă din nou.');
    } finally {
      isTaking.current = false;
    }
  }

  return {
    photos,
    error,
    readyEvidenceIds: photos.flatMap(({ evidenceId }) => evidenceId ?? []),
    uploading: photos.some(({ state }) => state === 'uploading'),
    unsent: photos.some(({ state }) => state !== 'ready'),
    async take(): Promise<void> {
      const { isWanted, say } = begin();
      say(null);
      if (photos.length >= MAX_LUCRARE_PHOTOS || isTaking.current) return;
      const uri = await capture(say);
      if (uri && isWanted()) await add(uri);
    },
    retry: (uri: string) => begin().send(uri),
    /** The report has gone. */
    clear(): void {
      draft.set(undefined);
      for (const { uri } of photos) files.remove(uri).catch(() => undefined);
    },
  };
}
