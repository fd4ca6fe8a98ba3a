/*
 * Checks which buttons ErrorState and its presets offer, which message a worker outside the work
 * area reads, and that a failing settings page does no harm.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { fireEvent, render, screen } from '@testing-library/react-native';
import type { ReactElement } from 'react';
import { phoneSettings } from '#platform/phoneSettings';
import { ErrorState, GPSOffError, NetworkError } from './ErrorState';

// Returning the promise makes Jest wait for the icon font before the first test.
beforeAll(() => Ionicons.loadFont());

/**
 * Does nothing when called; that a handler is given at all is what lets a button appear.
 */
const nothing = () => undefined;

// The comparison covers number and order, main button first. In the server error row the retry is
// on offer too, but the screen's own action takes its place, which leaves 'Sună' alone.
test.each<[string, ReactElement, string[]]>([
  ['GPS off', <GPSOffError key="" />, ['Deschide setări']],
  ['GPS off, with a retry', <GPSOffError key="" onRetry={nothing} />, ['Deschide setări', 'Încearcă din nou']],
  ['no connection', <NetworkError key="" onManualFallback={nothing} />, ['Continuă offline']],
  ['signed out, without a retry', <ErrorState key="" type="auth_error" />, []],
  [
    'a server error, with an action of the screen',
    <ErrorState key="" type="server_error" onRetry={nothing} actionButton={{ text: 'Sună', onPress: nothing }} />,
    ['Sună'],
  ],
  ['a row without a retry', <ErrorState key="" compact showRetry={false} type="unknown" onRetry={nothing} />, []],
])('%s offers what can be done, each thing once', (_what, panel, buttons) => {
  render(panel);
  expect(screen.queryAllByRole('button').map(({ props }) => props.accessibilityLabel)).toEqual(buttons);
});

// A distance of 0 counts as not known, so the second row names the project but no metres.
test.each([
  [{ distanceFromGeofence: 120 }, 'Ești la 120m de locul de muncă. Apropie-te ca să te pontăm automat.'],
  [{ distanceFromGeofence: 0, projectName: 'Nord' }, 'Nu ești în zona de lucru (Nord). Apropie-te ca să te pontezi.'],
  [{ message: '' }, 'Nu ești în zona de lucru. Apropie-te ca să te pontezi.'],
  [{ message: 'Poarta e la 50 de metri.' }, 'Poarta e la 50 de metri.'],
])('a worker outside the work area with %j reads where he stands', (props, message) => {
  render(<ErrorState type="outside_geofence" {...props} />);
  expect(screen.getByText(message)).toBeTruthy();
});

test('a phone without a settings page leaves the worker where he is', () => {
  // The rejection has to be swallowed by the component, since nothing in this test catches it.
  const open = jest.spyOn(phoneSettings, 'openApplicationPage').mockRejectedValue(new Error('no such page'));
  render(<GPSOffError />);
  fireEvent.press(screen.getByRole('button', { name: 'Deschide setări' }));
  expect(open).toHaveBeenCalledTimes(1);
});
