/*
 * Tests the site sheet through what a worker sees and presses, with the Convex watch, the mutation
 * and the alerts replaced by spies. The setup before each test signs a worker in and shows the
 * sheet with two tasks; a test that needs other circumstances changes the store or unmounts and
 * shows it again. Covered are the facts and the way to the materials screen, the request without a
 * token, and a backend that does not answer.
 */
import { act, fireEvent, screen } from '@testing-library/react-native';
import { router } from 'expo-router';
import { alertService } from '@/services/feedback/alertService';
import { singleCalls } from '@/services/foundation/callNow';
import { convex } from '@/services/foundation/convex';
import { backendIsSilent } from '@/services/foundation/silence';
import { useAuthStore } from '@/store/authStore';
import { press, showSignedIn } from '../../testing';
import { ProjectDetailModal } from '.';

jest.mock('expo-router', () => ({ router: { push: jest.fn() } }));

/**
 * The spaces are there on purpose: the name has to come out as "Casa", and the blank address has
 * to count as none.
 */
const project = { _id: 'casa', companyId: 'firma-1', name: ' Casa ', address: ' ' };
/**
 * Both have the same status, so only completionState can make the second one read "Trimis la
 * verificare".
 */
const tasks = [
  { _id: '1', title: 'Cofraj', status: 'in_progress' },
  { _id: '2', title: 'Armare', status: 'in_progress', completionState: 'submitted' },
];
const onClose = jest.fn();

beforeEach(async () => {
  // The listener is never called, so the tasks can only come from localQueryResult. Every watched
  // query gets this same list, whatever its name.
  jest.spyOn(convex, 'watchQuery').mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => tasks });
  await showSignedIn(
    <ProjectDetailModal isOpen onClose={onClose} project={project} siteContext={{ distanceM: 945 }} />,
  );
});

test('it shows the site with its tasks, and leads to a request for it', async () => {
  for (const text of [
    'Adresă neînregistrată',
    'la 950 m',
    'Nu ești pontat aici acum',
    'în lucru',
    'Trimis la verificare',
  ]) {
    expect(screen.getByText(text)).toBeOnTheScreen();
  }
  // The project has no coordinates, so there is nothing to navigate to.
  expect(screen.queryByText('Navighează cu harta')).toBeNull();
  await press('Cere materiale pentru Casa');
  expect(onClose).toHaveBeenCalled();
  expect(router.push).toHaveBeenCalledWith({ pathname: '/materiale', params: { open: 'request', projectId: 'casa' } });
});

test('without a session token a request is sent from the sheet, and kept in the form when that fails', async () => {
  // The first call fails and later ones succeed, which lets one test go through both outcomes.
  const send = jest.spyOn(singleCalls, 'mutation').mockRejectedValueOnce(new Error('refused')).mockResolvedValue(null);
  const told = jest.spyOn(alertService, 'show').mockResolvedValue(0);
  // The setup signs in with a token, and with one the button would lead to the materials screen
  // instead of opening the form.
  act(() => useAuthStore.setState({ sessionToken: null }));
  await press('Cere materiale pentru Casa');
  fireEvent.changeText(screen.getByPlaceholderText('Ce material îți trebuie?'), ' Ciment ');
  fireEvent.changeText(screen.getByPlaceholderText('Cantitate'), '1.2345');
  // 1.2345 is not accepted as a quantity, while 1,5 with a comma is and arrives as the number 1.5.
  expect(screen.getByRole('button', { name: 'Trimite cererea' })).toBeDisabled();
  fireEvent.changeText(screen.getByPlaceholderText('Cantitate'), '1,5');

  // Nothing is typed between the two presses, so the second can only work if the failure left the
  // form as it was.
  await press('Trimite cererea');
  await press('Trimite cererea');
  await screen.findByText('Cere materiale');
  const request = {
    projectId: 'casa',
    requestedByName: 'Muncitor',
    materialName: 'Ciment',
    quantity: 1.5,
    unit: 'buc',
    urgency: 'normal',
  };
  // The material is trimmed, and the empty notes are left out altogether: a notes entry with an
  // empty string would fail here.
  expect(send.mock.calls.map(([, args]) => args)).toEqual([request, request]);
  expect(told.mock.calls.map(([{ title }]) => title)).toEqual(['Eroare', 'Trimis!']);
});

// The sheet from the setup already has its tasks, so it is taken down before the watch is
// replaced.
test('it does not look for the tasks for ever while nobody answers, and leads to those on the phone', async () => {
  screen.unmount();
  const localQueryResult = () => {
    throw backendIsSilent();
  };
  jest.mocked(convex.watchQuery).mockReturnValue({ onUpdate: () => () => undefined, localQueryResult });
  await showSignedIn(<ProjectDetailModal isOpen onClose={onClose} project={project} />);
  await screen.findByText('Lucrările de aici nu pot fi citite acum.');
  expect(screen.queryByText('Se încarcă lucrările…')).toBeNull();
  // getByRole throws when there is no such button, so this line is a check by itself.
  screen.getByRole('button', { name: 'Deschide Munca mea' });
});
