import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { camera } from '#platform/camera';
import { permissions } from '#platform/permissions';
import { sendPhoto } from '@/services/fieldWork/photoSending';
import {
  type LucrarePhoto,
  type LucrarePhotoUpload,
  MAX_LUCRARE_PHOTOS,
  NO_INTERNET_FOR_PHOTOS,
  uploadLucrarePhoto,
} from '@/services/fieldWork/tasks/lucrarePhoto';
import { keepCapture, letGo, photosLeftFor, takingPhotoOf } from '@/services/foundation/captures';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { officeTime } from '@/utils/time';
import { useEnteredDraft } from '../useEntered';
import { useOneAtATime } from '../useOneAtATime';
import { useWorkerSession } from '../useWorkerSession';

const QUALITY = 0.6;
/** A task is reported from its site's sheet, too, and nothing leads back into that. */
const TASK_PAGE = '/teren-detaliu?subjectType=task&subjectId=';
const NONE: LucrarePhoto[] = [];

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
  const { value: photos = NONE } = useStore(draft.store);
  const { session } = useWorkerSession();
  const owner = JSON.stringify([session.workerId, taskId]);
  const [told, setTold] = useState<{ owner: string; error: string | null } | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was left behind is taken up once for each subject
  useEffect(() => {
    if (taskId) void takeUpLeft();
  }, [draft]);

  // What the camera or the server answers goes to the subject for which it was asked, also when its screen was left.
  const say = (error: string | null) => setTold({ owner, error });
  const change = (make: (photos: LucrarePhoto[]) => LucrarePhoto[]) =>
    draft.set(make(draft.store.getState().value ?? []));

  const send = (uri: string): Promise<void> =>
    sendPhoto({
      draft,
      uri,
      say,
      isOnline,
      async upload() {
        if (!taskId) throw new Error('no_subject');
        return upload({ session, taskId, fileUri: uri });
      },
    });

  /** Lists it as on its way, and answers where it lies now. */
  async function add(taken: string): Promise<string> {
    const release = draft.use();
    const uri = await keepCapture(taken);
    await draft.load();
    change((photos) => [...photos, { uri, evidenceId: null, state: 'uploading', takenAt: officeTime.now() }]);
    release();
    return uri;
  }

  /** Those that were still on their way when the application ended, and what the camera has for it since. */
  async function takeUpLeft(): Promise<void> {
    const left = photosLeftFor(owner);
    await draft.load();
    for (const { uri, state } of draft.store.getState().value ?? []) if (state === 'uploading') void send(uri);
    await Promise.all((await left).uris.map(async (uri) => send(await add(uri))));
  }

  const taking = useOneAtATime();
  async function capture(): Promise<string | undefined> {
    try {
      if (!(await isOnline())) say(NO_INTERNET_FOR_PHOTOS);
      else if ((await permissions.request('camera')).status !== 'granted') {
        say('Camera nu este permisă. Activează permisiunea pentru poze.');
      } else {
        const take = () => camera.takePhoto({ quality: QUALITY });
        return (await takingPhotoOf(owner, take, undefined, TASK_PAGE + encodeURIComponent(taskId ?? '')))?.uri;
      }
    } catch {
      say('Poza nu a putut fi făcută. Încearcă din nou.');
    }
  }

  return {
    photos,
    error: told?.owner === owner ? told.error : null,
    readyEvidenceIds: photos.flatMap(({ evidenceId }) => evidenceId ?? []),
    /** Also while one is taken and kept: no report goes without it. */
    uploading: taking.isBusy || photos.some(({ state }) => state === 'uploading'),
    unsent: photos.some(({ state }) => state !== 'ready'),
    unheard: photos.every(({ state, isUnheard }) => state === 'ready' || isUnheard),
    async take(): Promise<void> {
      say(null);
      if (photos.length >= MAX_LUCRARE_PHOTOS) return;
      const uri = await taking.run(async () => {
        const taken = await capture();
        return taken && add(taken);
      });
      if (uri) await send(uri);
    },
    retry: send,
    /** He wants it in no report. */
    remove(uri: string): void {
      say(null);
      change((photos) => photos.filter((one) => one.uri !== uri));
      void letGo(uri);
    },
    /** The report has gone. */
    clear(): void {
      draft.set(undefined);
      void letGo(...photos.map(({ uri }) => uri));
    },
  };
}
