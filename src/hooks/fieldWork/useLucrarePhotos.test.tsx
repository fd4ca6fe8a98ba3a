/*
 * Checks how the photos of a task's report are taken, sent, kept and removed. The camera and the
 * upload are replaced, while files and drafts go through the platform modules, so that a test can
 * look at what is left on the phone. Leaving a screen is played by unmounting the hook or giving
 * it another task, and the end of the application by a camera promise that never settles or by a
 * draft saved beforehand. Most tests clear the photos at their end, as kept ones would turn up
 * again under the same worker and task.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { camera, type Photo } from '#platform/camera';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { permissions } from '#platform/permissions';
import { NOT_CONFIRMED } from '@/services/fieldWork/onlineCall';
import { NO_INTERNET_FOR_PHOTOS } from '@/services/fieldWork/tasks/lucrarePhoto';
import { networkLoss } from '@/services/foundation/callFailure';
import { CAPTURES } from '@/services/foundation/captures';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useLucrarePhotos } from './useLucrarePhotos';

/**
 * Lies in the captures directory from the start, and the tests retry it under this same uri.
 */
const PHOTO = { uri: `${files.documentsDirectory()}${CAPTURES}1.jpg` } as Photo;
const upload = jest.fn();
const isOnline = jest.fn();
const takePhoto = jest.spyOn(camera, 'takePhoto');
/**
 * The task is the hook's only prop, so `rerender` with another id plays a change of task on the
 * same screen.
 */
const show = () => renderHook((taskId: string) => useLucrarePhotos(taskId, upload, isOnline), { initialProps: 'zid' });

/** Answers where it lies once it is on its way. */
async function photograph({ current }: ReturnType<typeof show>['result'], name: string): Promise<string> {
  // Begins in the cache directory under a name of its own; the upload is then recognised by that
  // name, whatever directory the photo has been moved to.
  const uri = `${files.cacheDirectory()}${name}.jpg`;
  await files.makeDirectory(files.cacheDirectory()!);
  await files.writeText(uri, 'photo');
  takePhoto.mockResolvedValueOnce({ ...PHOTO, uri });
  // Not awaited inside: `take` may last as long as the upload, which some tests hold open.
  await act(async () => void current.take());
  const fileUri = expect.stringContaining(`${name}.jpg`);
  await waitFor(() => expect(upload).toHaveBeenLastCalledWith(expect.objectContaining({ fileUri })));
  return upload.mock.lastCall[0].fileUri;
}

// A test may have removed the files or left answers in the mocks, so both are set up anew.
beforeEach(async () => {
  await files.makeDirectory(files.documentsDirectory() + CAPTURES);
  await files.writeText(PHOTO.uri, 'photo');
  upload.mockReset();
  isOnline.mockResolvedValue(true);
  takePhoto.mockReset().mockResolvedValue(PHOTO);
  jest.spyOn(permissions, 'request').mockResolvedValue({ status: 'granted', canAskAgain: true });
});

test('a photo counts only once it is sent, and the camera stays shut without a network', async () => {
  const { result } = show();
  // The first upload fails with the error, and the default answer waits behind it. With the silent
  // loss queued below, the three attempts end as failed, unheard and sent.
  upload.mockResolvedValue('evidence').mockRejectedValueOnce(new Error('lucrare_photo_timeout'));
  await act(() => result.current.take());
  expect(result.current).toMatchObject({ photos: [{ state: 'failed' }], unsent: true, readyEvidenceIds: [] });
  expect(result.current).toMatchObject({ error: expect.stringMatching(/^Poza nu s-a trimis/), unheard: false });
  upload.mockRejectedValueOnce(networkLoss('silent', 'ETIMEDOUT'));
  await act(() => result.current.retry(PHOTO.uri));
  expect(result.current).toMatchObject({ error: NOT_CONFIRMED, unsent: true, unheard: true });
  await act(() => result.current.retry(PHOTO.uri));
  expect(result.current).toMatchObject({ error: null, unsent: false, readyEvidenceIds: ['evidence'] });
  expect(result.current.photos).toMatchObject([{ takenAt: expect.any(Number) }]);

  isOnline.mockResolvedValue(false);
  await act(() => result.current.take());
  // The count is still 1, from the first photo: without a network the camera was not opened again.
  expect([result.current.error, takePhoto.mock.calls.length]).toEqual([NO_INTERNET_FOR_PHOTOS, 1]);
});

test('nothing goes while a photo is taken, kept and sent, and whoever closes the camera without one goes on at once', async () => {
  let shoot = (_photo: Photo | null) => {};
  const seen: boolean[] = [];
  const { result } = renderHook(() => {
    const photos = useLucrarePhotos('scară', upload, isOnline);
    // Notes changes only, so that a short drop between taking and sending would show as an extra
    // pair.
    if (photos.uploading !== seen.at(-1)) seen.push(photos.uploading);
    return photos;
  });
  upload.mockResolvedValue('evidence');
  // First the camera is closed without a photo, then one is taken; `shoot` ends the wait in both
  // rounds.
  for (const photo of [null, PHOTO]) {
    takePhoto.mockClear().mockReturnValueOnce(new Promise((resolve) => (shoot = resolve)));
    await act(async () => void result.current.take());
    await waitFor(() => expect(takePhoto).toHaveBeenCalled());
    expect(result.current).toMatchObject({ photos: [], uploading: true });
    await act(async () => shoot(photo));
    await waitFor(() => expect(result.current.uploading).toBe(false));
    expect(result.current.readyEvidenceIds).toEqual(photo ? ['evidence'] : []);
  }
  // One true for each round: it must not fall to false between the camera's answer and the end of
  // the upload.
  expect(seen).toEqual([false, true, false, true, false]);
  act(() => result.current.clear());
});

test('a photo that he takes out is part of no report, also while it is on its way, and leaves the phone', async () => {
  const uris: string[] = [];
  let fail = (_error: Error) => {};
  // The first photo is sent, the second stays under way until `fail` is called, and the third gets
  // the default answer below.
  upload.mockResolvedValueOnce('first').mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  upload.mockResolvedValue('third');
  const { result } = show();
  for (const name of ['colleague', 'blurred', 'good']) uris.push(await photograph(result, name));
  for (const { uri } of result.current.photos.slice(0, 2)) act(() => result.current.remove(uri));
  // Fails only after its photo was taken out: the late error must neither be shown nor leave the
  // report unsent.
  await act(async () => fail(new Error('lucrare_photo_timeout')));
  await waitFor(() =>
    expect(result.current).toMatchObject({ readyEvidenceIds: ['third'], unsent: false, error: null }),
  );
  await waitFor(async () => expect(await Promise.all(uris.map(files.exists))).toEqual([false, false, true]));
  act(() => result.current.clear());
});

test('a photo behind whose camera the application was ended is sent for its own task, once', async () => {
  upload.mockResolvedValue('evidence');
  // Never settles, as for an application that is ended while the camera is in front.
  takePhoto.mockReturnValue(new Promise(() => undefined));
  const killed = show();
  void killed.result.current.take();
  await waitFor(() => expect(takePhoto).toHaveBeenCalled());
  killed.unmount();

  // What the camera hands over at the next start is a bare uri, without the task for which it was
  // taken.
  const left = jest.spyOn(camera, 'takeLeftPhotos').mockResolvedValue([PHOTO.uri]);
  const { result, rerender } = renderHook((taskId: string) => useLucrarePhotos(taskId, upload, isOnline), {
    initialProps: 'tavan',
  });
  // The hook starts with another task, and the photo must wait until its own one, 'zid', is shown.
  await act(async () => rerender('zid'));
  await waitFor(() => expect(result.current.readyEvidenceIds).toEqual(['evidence']));
  await act(async () => rerender('tavan'));
  // Back at 'tavan' there is no photo, and the camera was asked for left ones once over all three
  // tasks shown.
  expect([result.current.photos, left.mock.calls.length]).toEqual([[], 1]);
});

test('a photo is also sent when an update is what starts after the application was ended behind the camera', async () => {
  signInAs(BOGDAN);
  upload.mockResolvedValue('evidence');
  // As earlier versions noted it.
  await keyValue.setItem('@lucrare_photo_camera_v1', JSON.stringify([BOGDAN.workerId, 'zid']));
  jest.spyOn(camera, 'takeLeftPhotos').mockResolvedValueOnce([PHOTO.uri]);
  const { result } = show();
  await waitFor(() => expect(result.current.readyEvidenceIds).toEqual(['evidence']));
  act(() => result.current.clear());
});

test('a photo that the camera returns after its screen was left is there when that is opened again', async () => {
  signInAs(BOGDAN);
  upload.mockResolvedValue('evidence');
  let shoot = (_photo: Photo) => {};
  takePhoto.mockReturnValue(new Promise((resolve) => (shoot = resolve)));
  const left = show();
  const taking = left.result.current.take();
  await waitFor(() => expect(takePhoto).toHaveBeenCalled());
  // The same hook now shows another task, while the camera still works for 'zid'.
  left.rerender('tavan');
  shoot(PHOTO);
  await act(() => taking);
  // The photo must not land in the task that happens to be in front when it arrives.
  expect(left.result.current.photos).toEqual([]);
  left.unmount();
  const { result } = show();
  await waitFor(() => expect(result.current.readyEvidenceIds).toEqual(['evidence']));
  act(() => result.current.clear());
});

test('photos stay part of the report when its screen is left, and lie on the phone until it has gone', async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  const uris: string[] = [];
  const areThere = () => Promise.all(uris.map(files.exists));
  let arrive = (_evidenceId: string) => {};
  const underWay = new Promise<string>((resolve) => {
    arrive = resolve;
  });
  // Three outcomes in the order of the names below: sent, failed, and still under way when the
  // screen is left.
  upload.mockResolvedValueOnce('first').mockRejectedValueOnce(new Error('lucrare_photo_timeout'));
  upload.mockReturnValue(underWay);
  const { result, unmount } = show();
  for (const name of ['sent', 'failed', 'underway']) uris.push(await photograph(result, name));
  // The system may empty the cache at any time, so the photos must lie elsewhere by now.
  await files.remove(files.cacheDirectory()!);
  unmount();
  // Answers after the unmount; the result still has to reach the kept photos.
  arrive('second');
  const states = (shown: typeof result) => shown.current.photos.map(({ state }) => state);
  const again = show();
  // The third is ready without another upload, and the failed one stays failed until it is
  // retried.
  await waitFor(() => expect(states(again.result)).toEqual(['ready', 'failed', 'ready']));
  expect([again.result.current.readyEvidenceIds, await areThere()]).toEqual([
    ['first', 'second'],
    [true, true, true],
  ]);
  act(() => again.result.current.clear());
  await waitFor(async () => expect(await areThere()).toEqual([false, false, false]));
});

test('a photo that was on its way when the application ended is sent by the next, and no colleague sees it', async () => {
  const uri = `${files.documentsDirectory()}killed.jpg`;
  await files.writeText(uri, 'photo');
  const photos = [{ uri, evidenceId: null, state: 'uploading' as const }];
  // Puts down what an ended application leaves behind: a photo still marked as uploading, without
  // an evidence id.
  await enteredDrafts.save({ ...BOGDAN, form: 'photos', subject: 'acoperiș' }, { value: photos });
  upload.mockResolvedValue('evidence');
  const showRoof = () => renderHook(() => useLucrarePhotos('acoperiș', upload, isOnline));
  signInAs(CARMEN);
  const colleague = showRoof();
  // Gives the colleague's hook time to load, as an empty list would prove nothing before that.
  await act(async () => undefined);
  expect(colleague.result.current.photos).toEqual([]);
  colleague.unmount();
  signInAs(BOGDAN);
  const { result } = showRoof();
  await waitFor(() => expect(result.current.readyEvidenceIds).toEqual(['evidence']));
  // One upload in all, so the colleague's screen has sent nothing either.
  expect(upload).toHaveBeenCalledTimes(1);
});

test('a photo that has vanished from the phone keeps its place in the report, and he is told before that goes', async () => {
  // The file is never written, so the draft names a photo that is not on the phone.
  const photos = [{ uri: `${files.cacheDirectory()}vanished.jpg`, evidenceId: null, state: 'uploading' as const }];
  await enteredDrafts.save({ ...BOGDAN, form: 'photos', subject: 'pivniță' }, { value: photos });
  upload.mockRejectedValue(new Error('File does not exist'));
  const { result } = renderHook(() => useLucrarePhotos('pivniță', upload, isOnline));
  await waitFor(() => expect(result.current.error).toMatch(/nu mai e pe telefon/));
  // It stays in the list as failed and the report counts as unsent, so that it is not dropped
  // without his knowing.
  expect(result.current).toMatchObject({ photos: [{ state: 'failed' }], unsent: true });
  act(() => result.current.clear());
});
