import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { useEnteredForm } from '@/hooks/useEntered';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { EntryDay } from './EntryDay';

const defect = {
  companyId: BOGDAN.companyId,
  workerId: BOGDAN.workerId,
  form: 'equipment_defect',
  subject: 'excavator',
};
const saysSomething = ({ reason }: { reason: string }) => reason !== '';

function Defect() {
  const { meant, makeTodays } = useEnteredForm(defect.form, defect.subject, { reason: '' }, saysSomething);
  return <EntryDay meant={meant} onToday={makeTodays} />;
}

test('what was begun on another day stays on the phone when its worker says that it is of today', async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  const now = officeTime.now();
  const value = { reason: 'Pierde ulei' };
  await enteredDrafts.save(defect, { value, meant: { ...NOWHERE, at: officeTime.told(now - 2 * 86_400_000) } });
  render(<Defect />);
  const link = await screen.findByText('E de azi');
  // As React hands it over: it can't be stored.
  const press: Record<string, unknown> = {};
  press.target = press;
  await act(async () => void fireEvent.press(link, press));
  const { meant, ...stored } = await enteredDrafts.load(defect);
  expect(stored).toEqual({ value });
  expect(meant!.at).toBeGreaterThanOrEqual(now);
});
