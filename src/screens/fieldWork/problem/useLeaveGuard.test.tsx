/*
 * Runs the leave guard together with the real draft hook while storage refuses to write, and
 * checks that a back gesture is held until the last edit is stored. Navigation is mocked, so a
 * gesture is played by calling the callback that the guard last gave to usePreventRemove.
 */
import { act, renderHook } from '@testing-library/react-native';
import { usePreventRemove } from 'expo-router/react-navigation';
import { keyValue } from '#platform/keyValue';
import { useFieldIssueDraft } from '@/hooks/fieldWork/useFieldIssueDraft';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useLeaveGuard } from './useLeaveGuard';

const mockDispatch = jest.fn();
jest.mock('expo-router', () => ({}));
jest.mock('expo-router/react-navigation', () => ({
  useNavigation: () => ({ dispatch: mockDispatch }),
  usePreventRemove: jest.fn(),
}));
jest.mock('@/hooks/useIsScreenFocused', () => ({ useIsScreenFocused: () => true }));

const action = { type: 'POP' };
/**
 * Each render registers again, so only the last call holds the current flag and callback.
 */
const guard = () => jest.mocked(usePreventRemove).mock.lastCall!;
const isGuarded = () => guard()[0];
const swipeBack = () => act(async () => guard()[1]({ data: { action } }));

test('a back gesture is held until the last word is written, and then goes through', async () => {
  jest.spyOn(keyValue, 'getItem').mockResolvedValue(null);
  const write = jest.spyOn(keyValue, 'setItem').mockRejectedValue(new Error('full'));
  const { result } = renderHook(() => {
    const draft = useFieldIssueDraft('firm', 'ion', null, 'other');
    useLeaveGuard({ draft, saving: useOneAtATime() });
    return draft;
  });
  await act(() => result.current.editor.retry());
  expect(isGuarded()).toBe(false);

  await act(async () => result.current.editor.update({ title: 'Gol fără plasă' }));
  expect(isGuarded()).toBe(true);
  await swipeBack();
  expect(mockDispatch).not.toHaveBeenCalled();

  // The reset also forgets the earlier failed calls, so the expectation on write can be met only
  // by a write made from here on.
  write.mockReset().mockResolvedValue();
  await swipeBack();
  expect(write).toHaveBeenCalledWith(expect.any(String), expect.stringContaining('Gol fără plasă'));
  expect(mockDispatch.mock.calls).toEqual([[action]]);
  expect(isGuarded()).toBe(false);
});
