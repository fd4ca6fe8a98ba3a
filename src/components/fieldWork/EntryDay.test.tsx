/*
 * Follows a stored draft through the banner that says which day or site it was meant for. Each
 * test saves a draft under the same identity that the mounted form uses, presses the link that
 * moves it to today or to the new site, and then loads the draft again. What the worker wrote must
 * survive while its day or site changes.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { useEnteredForm } from '@/hooks/useEntered';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { keepSiteNames } from '@/services/sites/siteNames';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { EntryDay } from './EntryDay';

/**
 * The form and subject go to the hook too, and the owner must be the signed-in worker, or the form
 * would look for another draft.
 */
const defect = {
  companyId: BOGDAN.companyId,
  workerId: BOGDAN.workerId,
  form: 'equipment_defect',
  subject: 'excavator',
};
const saysSomething = ({ reason }: { reason: string }) => reason !== '';
const value = { reason: 'Pierde ulei' };

/**
 * A small form around the real hook, so the press goes through makeTodays to the stored draft and
 * not to a mock.
 */
function Defect({ site = null }: { site?: string | null }) {
  const { meant, makeTodays } = useEnteredForm(defect.form, defect.subject, { reason: '' }, saysSomething, site);
  return <EntryDay meant={meant} site={site} onToday={makeTodays} />;
}

beforeEach(async () => {
  // The auth store must finish loading first, or its late result could replace the worker signed
  // in below.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
});

test('what was begun on another day stays on the phone when its worker says that it is of today', async () => {
  const now = officeTime.now();
  // Two days back, so the draft falls on an earlier date whatever the hour at which the test runs.
  await enteredDrafts.save(defect, { value, meant: { ...NOWHERE, at: officeTime.told(now - 2 * 86_400_000) } });
  render(<Defect />);
  const link = await screen.findByText('Schimbă la azi');
  // As React hands it over: it can't be stored.
  const press: Record<string, unknown> = { nativeEvent: {} };
  press.target = press;
  // EntryDay calls onToday without passing the event on, which keeps this circular object away
  // from the draft.
  await act(async () => void fireEvent.press(link, press));
  const { meant, ...stored } = await enteredDrafts.load(defect);
  expect(stored).toMatchObject({ value });
  // Some time passes between reading the clock and pressing, so the new moment is compared as a
  // lower bound.
  expect(meant!.at).toBeGreaterThanOrEqual(now);
});

test('what was begun before its machine was moved names its site, with one tap that makes it of the new one', async () => {
  await keepSiteNames(BOGDAN, [{ _id: 'bloc', companyId: BOGDAN.companyId, name: 'Bloc Titan' }]);
  // Dated now, so the day gives no cause for a banner and only the differing site does.
  await enteredDrafts.save(defect, { value, meant: { projectId: 'bloc', taskId: null, at: officeTime.now() } });
  render(<Defect site="pod" />);
  await screen.findByText('Bloc Titan');
  await act(async () => void fireEvent.press(screen.getByText('Schimbă la șantierul nou')));
  expect(screen.queryByText('Bloc Titan')).toBeNull();
  expect(await enteredDrafts.load(defect)).toMatchObject({ value, meant: { projectId: 'pod' } });
});
