/*
 * Checks that a fetched update restarts the application only when the worker agrees. Each row
 * gives the index of the answer and the number of restarts expected.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { updates } from '#platform/updates';
import { alertService } from '@/services/feedback/alertService';
import { useAppUpdates } from './useAppUpdates';

test.each([
  ['the Back key', 0, 0],
  ['its button', 1, 1],
])('an update that was fetched is answered with %s: %d restarts', async (_, button, restarts) => {
  jest.spyOn(updates, 'isEnabled').mockReturnValue(true);
  jest.spyOn(updates, 'check').mockResolvedValue({ isAvailable: true } as never);
  jest.spyOn(updates, 'fetch').mockResolvedValue(undefined as never);
  // The rejection keeps the test from restarting anything; only the call is counted.
  const reload = jest.spyOn(updates, 'reload').mockRejectedValue(new Error('not in a test'));
  // Calls from the previous row must not count in this one.
  reload.mockClear();
  const { result } = renderHook(useAppUpdates);
  await act(result.current.downloadUpdate);
  await act(async () => alertService.current()!.answer(button));
  await waitFor(() => expect(reload).toHaveBeenCalledTimes(restarts));
});
