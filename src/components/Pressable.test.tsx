/*
 * Checks which taps the shared button lets through when buttons change or go under the finger. The
 * clock is replaced by a number that the tests move by hand, and each press that counts leaves its
 * name in a list. Row draws the buttons, and tap sends a touch with a place and a time.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';
import { phoneTime } from '@/utils/time';
import { Pressable } from './Pressable';

let now = 0;
jest.spyOn(phoneTime, 'monotonic').mockImplementation(() => now);
const pressed: string[] = [];

beforeEach(() => {
  // The button module remembers the last tap from one test to the next; the jump puts it at least
  // a minute back.
  now += 60_000;
  pressed.length = 0;
});

/** As one, React keeps a button and gives it another name. */
function Row({ names, isOne = false }: { names: string[]; isOne?: boolean }) {
  return names.map((name) => (
    <Pressable key={isOne ? 'one' : name} accessibilityLabel={name} onPress={() => pressed.push(name)}>
      <Text>{name}</Text>
    </Pressable>
  ));
}

/**
 * The touches field, even empty, is what marks the press as a finger's.
 */
const tap = (name: string, { x = 100, touchedAt = now }: { x?: number; touchedAt?: number } = {}) =>
  fireEvent.press(screen.getByLabelText(name), {
    nativeEvent: { touches: [], pageX: x, pageY: 100, timestamp: touchedAt },
  });

// The limits are half a second and 30 points: 400 ms after the change is too soon, 500 is enough,
// and a tap at 131 is 31 points from the first at 100.
test.each([
  ['another button in its place', { isOne: false, afterMs: 400, x: 100, counts: false }],
  ['a button that React has given another name', { isOne: true, afterMs: 400, x: 100, counts: false }],
  ['it half a second later', { isOne: true, afterMs: 500, x: 100, counts: true }],
  ['it beside the first tap', { isOne: false, afterMs: 0, x: 131, counts: true }],
])('after a button has gone, a tap presses %s or not', (_, { isOne, afterMs, x, counts }) => {
  const { rerender } = render(<Row isOne={isOne} names={['Confirmă']} />);
  now += 1000;
  tap('Confirmă');
  now += 2000;
  rerender(<Row isOne={isOne} names={['Am terminat']} />);
  now += afterMs;
  tap('Am terminat', { x });
  expect(pressed).toEqual(counts ? ['Confirmă', 'Am terminat'] : ['Confirmă']);
});

// It is heard 3000 ms after the change but was touched 300 ms after the first tap, and the touch
// time decides.
test('a slow phone that hears of the second tap late takes it for one all the same', () => {
  const { rerender } = render(<Row names={['Continuă']} />);
  now += 1000;
  tap('Continuă');
  rerender(<Row names={['Nu mai arăta']} />);
  const touchedAt = now + 300;
  now += 3000;
  tap('Nu mai arăta', { touchedAt });
  expect(pressed).toEqual(['Continuă']);
});

// The taps are only 20 points apart; both count because neither button has changed since the
// first.
test('two neighbours count one right after the other, also on a page that has just opened', () => {
  render(<Row names={['12', '13']} />);
  now += 100;
  tap('12', { x: 200 });
  now += 100;
  tap('13', { x: 220 });
  expect(pressed).toEqual(['12', '13']);
});

// Without touches or a pointer type these presses skip the comparison with the last tap.
test('whoever presses by a screen reader or a key means each press', () => {
  const { rerender } = render(<Row names={['Continuă']} />);
  fireEvent.press(screen.getByLabelText('Continuă'), { nativeEvent: {} });
  rerender(<Row names={['Înainte']} />);
  fireEvent.press(screen.getByLabelText('Înainte'), { nativeEvent: {} });
  expect(pressed).toEqual(['Continuă', 'Înainte']);
});

// The lower button has been there all along. What stops the tap is that the first button went 50
// ms before it, though the two touches are 605 ms apart.
test.each([['Trimite'], ['Se trimite…']])(
  'a second tap presses nothing below a sheet whose button said %s meanwhile',
  (busy) => {
    const page = (button?: string) => (
      <>
        <Row names={['Cere materiale']} />
        {button ? <Row isOne names={[button]} /> : <Text>Trimisă</Text>}
      </>
    );
    const { rerender } = render(page('Trimite'));
    now += 1000;
    tap('Trimite');
    now += 5;
    rerender(page(busy));
    now += 550;
    rerender(page());
    now += 50;
    tap('Cere materiale');
    expect(pressed).toEqual(['Trimite']);
  },
);
