/*
 * Runs the capture flow from the shutter button to its two ends: a confirmed photo handed over,
 * and a failed one reported. The camera and the permission lookup are replaced by spies, while the
 * picture is written, moved and read back through the files module.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { permissions } from '#platform/permissions';
import { alertService } from '@/services/feedback/alertService';
import { PhotoVerification } from './PhotoVerification';

const onCapture = jest.fn();
/**
 * The asynchronous `act` lets state updates from promises that the press starts be applied before
 * the test goes on.
 */
const press = (name: string) => act(async () => void fireEvent.press(screen.getByRole('button', { name })));
const taken = `${files.documentsDirectory()}taken.jpg`;

beforeAll(() => Ionicons.loadFont());
beforeEach(async () => {
  jest.spyOn(permissions, 'get').mockResolvedValue({ status: 'granted', canAskAgain: true });
  jest.spyOn(camera, 'takePhoto').mockResolvedValue({ uri: taken, width: 1, height: 1, mimeType: null, exif: null });
  // The faked camera only returns this path, so the file has to exist for the component to move
  // it.
  await files.writeText(taken, 'selfie');
  render(<PhotoVerification required onCapture={onCapture} onCancel={jest.fn()} onSkip={jest.fn()} />);
  // Lets the permission lookup of the first render finish, which replaces the permission page with
  // the viewfinder.
  await act(async () => undefined);
});
afterEach(() => {
  jest.restoreAllMocks();
  onCapture.mockReset();
});

test('a selfie is kept on the phone and handed over once it is confirmed', async () => {
  // `onSkip` is passed in, so its absence here shows that `required` hides the choice.
  expect(screen.queryByRole('button', { name: 'Sari peste' })).toBeNull();
  await press('Fă fotografia');
  expect(camera.takePhoto).toHaveBeenCalledWith({ quality: 0.7, side: 'front' });
  await screen.findByText('Verificare foto');
  expect(onCapture).not.toHaveBeenCalled();
  await press('CONFIRMĂ');
  const [[kept]] = onCapture.mock.calls;
  expect(kept).toMatch(/\/photos\/checkin_\d+\.jpg$/);
  expect(await files.readText(kept)).toBe('selfie');
});

test('a selfie that cannot be kept is said to have failed', async () => {
  const logged = jest.spyOn(console, 'error').mockImplementation();
  // With the source gone, taking the photo still succeeds and the move after it fails.
  await files.remove(taken);
  await press('Fă fotografia');
  await act(async () => {
    // The failure may take several turns of the event loop, so each round yields one until the
    // alert is there.
    while (!alertService.current()) await new Promise(setImmediate);
  });
  expect(alertService.current()!.title).toBe('Eroare la captură');
  expect(logged).toHaveBeenCalledWith('Photo capture error:', expect.anything());
  expect(screen.getByText('Selfie verificare')).toBeTruthy();
});
