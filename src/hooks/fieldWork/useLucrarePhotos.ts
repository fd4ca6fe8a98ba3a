import { useEffect, useRef, useState } from 'react';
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
import { useWorkerSession } from '../useWorkerSession';

interface Strip {
  taskId: string | null;
  photos: LucrarePhoto[];
  error: string | null;
}

const QUALITY = 0.6;

const discard = (uri: string) => files.remove(uri).catch(() => undefined);
const emptyStrip = (taskId: string | null): Strip => ({ taskId, photos: [], error: null });

export type LucrarePhotos = ReturnType<typeof useLucrarePhotos>;

/** The photos of one task or issue. Each is sent as soon as it is taken. */
export function useLucrarePhotos(
  taskId: string | null,
  upload: LucrarePhotoUpload = uploadLucrarePhoto,
  isOnline = phoneIsOnline,
) {
  const [held, setHeld] = useState(() => emptyStrip(taskId));
  if (held.taskId !== taskId) setHeld(emptyStrip(taskId));
  const { photos, error } = held;

  // What the camera or the server answers belongs to the subject for which it was asked.
  const subject = useRef<{ taskId: string | null; resting: Set<string> } | null>(null);
  const { session } = useWorkerSession();
  const owner = JSON.stringify([session.workerId, taskId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was left behind is taken up once for each subject
  useEffect(() => {
    // The photos that are not being sent. They are shown as long as the strip is open, and nobody looks for them later.
    const resting = new Set<string>();
    subject.current = { taskId, resting };
    if (taskId) void takeUpLeft();
    return () => {
      subject.current = null;
      resting.forEach(discard);
    };
  }, [taskId]);

  function begin() {
    const began = subject.current;
    const isWanted = () => began !== null && subject.current === began;
    const change = (make: (strip: Strip) => Partial<Strip>) => {
      if (isWanted()) setHeld((strip) => ({ ...strip, ...make(strip) }));
    };
    const say = (error: string | null) => change(() => ({ error }));

    async function send(uri: string): Promise<void> {
      const mark = (state: LucrarePhoto['state'], evidenceId: string | null = null) =>
        change(({ photos }) => ({ photos: photos.map((one) => (one.uri === uri ? { uri, state, evidenceId } : one)) }));
      say(null);
      mark('uploading');
      began?.resting.delete(uri);
      try {
        if (!taskId) throw new Error('no_subject');
        if (!(await isOnline())) throw new Error('no_internet');
        mark('ready', await upload({ session, taskId, fileUri: uri }));
      } catch {
        const hasNetwork = await isOnline().catch(() => true);
        mark('failed');
        say(hasNetwork ? 'Poza nu s-a trimis. Atinge-o ca să încerci din nou.' : NO_INTERNET_FOR_PHOTOS);
      } finally {
        if (isWanted()) began?.resting.add(uri);
        else void discard(uri);
      }
    }
    return { isWanted, change, say, send };
  }

  async function add(uri: string): Promise<void> {
    const { change, send } = begin();
    change(({ photos }) => ({ photos: [...photos, { uri, evidenceId: null, state: 'uploading' }] }));
    await send(uri);
  }

  async function takeUpLeft(): Promise<void> {
    const { isWanted } = begin();
    const uris = await photosLeftFor(owner);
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
    clear: () => setHeld((strip) => ({ ...strip, photos: [] })),
  };
}
