import { act, renderHook, waitFor } from '@testing-library/react-native';
import { EMPTY_MACHINE_FORMS } from '@/services/fieldWork/machines/forms';
import { enteredDrafts, enterUnlessBegun } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { useEnteredForm } from './useEntered';

const scope = { ...BOGDAN, form: 'equipment_inspection', subject: 'excavator' };
const empty = EMPTY_MACHINE_FORMS.equipment_inspection;

const useInspection = () => useEnteredForm(scope.form, scope.subject, empty, ({ note }) => note !== '', 'bloc');

beforeEach(async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  await enteredDrafts.save(scope, {});
});

test('a verdict that was only chosen is chosen when its worker comes back, and gives way to a refused one', async () => {
  const first = renderHook(useInspection);
  await act(async () => first.result.current.edit({ verdict: 'defective' }));
  first.unmount();
  const { result, unmount } = renderHook(useInspection);
  await waitFor(() => expect(result.current.value).toEqual({ verdict: 'defective', note: '' }));
  expect(result.current.meant).toBeUndefined();
  await act(async () => result.current.edit({ note: 'Furtun' }));
  expect(result.current).toMatchObject({
    value: { verdict: 'defective', note: 'Furtun' },
    meant: { projectId: 'bloc' },
  });
  await act(async () => result.current.edit({ note: '' }));
  unmount();

  const refused = { verdict: 'functional', note: 'Șenile' };
  await enterUnlessBegun(scope, refused, { ...NOWHERE, at: officeTime.told(5), corrects: 'refused' });
  const corrected = renderHook(useInspection);
  await waitFor(() => expect(corrected.result.current.value).toEqual(refused));
});
