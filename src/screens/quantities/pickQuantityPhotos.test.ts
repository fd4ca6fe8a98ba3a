/*
 * Checks that a refused permission stops the camera but not the gallery.
 */
import { phone } from '@simulator/testing/phone';
import { pickQuantityPhotos } from './pickQuantityPhotos';

test('the gallery opens for a worker who allows nothing, the camera does not', async () => {
  phone.permissions.answerRequestsWith('denied');
  phone.camera.setPicked(5);
  const warn = jest.fn();
  // Five are picked with three held, so the limit handed to the picker brings it down to two.
  expect(await pickQuantityPhotos('gallery', 3, warn)).toHaveLength(2);
  expect(warn).not.toHaveBeenCalled();
  expect(await pickQuantityPhotos('camera', 3, warn)).toEqual([]);
  expect(warn).toHaveBeenCalledWith('Camera nu este permisă. Activează permisiunea pentru poze.');
});
