/*
 * Renders shared controls in isolation and checks them from outside: by role, label, visible text
 * and the callbacks they fire. Tests that need one render go through show, which supplies fixed
 * safe-area insets; those that rerender or unmount call render directly. The router is one mock
 * shared by the whole file, so a test that counts its calls has to reset it first. Texts are
 * looked up in Romanian, so a test that switches the language must switch it back.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen, within } from '@testing-library/react-native';
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, Text } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { changeLanguage } from '@/i18n';
import { offerBackKey } from '@/platform/simulated/backKey';
import { Accordion, AccordionItem } from './Accordion';
import { AnimatedCounter } from './AnimatedCounter';
import { Button } from './Button';
import { ConfirmDialog } from './ConfirmDialog';
import { Choices, MessageBanner } from './fieldWork/pieces';
import { LiquidPressable } from './LiquidPressable';
import { ListRow, WorkerListEmpty, WorkerSearchField } from './list';
import { paletteIndex } from './list/InitialsAvatar';
import { Page } from './Page';
import { ScreenHeader } from './ScreenHeader';
import { TextField } from './TextField';
import { TextLink } from './TextLink';
import { CopyText } from './text';
import { Input } from './unused/classic/Input';

/**
 * The name has to begin with "mock": Jest lifts jest.mock above the imports and lets its factory
 * refer only to outer variables named so.
 */
const mockRouter = { canGoBack: jest.fn(), back: jest.fn(), replace: jest.fn() };
jest.mock('expo-router', () => ({
  // A getter puts off reading mockRouter until a component asks for the router. The factory itself
  // runs while the imports load, before the constant has its value.
  get router() {
    return mockRouter;
  },
}));

beforeAll(() => Ionicons.loadFont());

/**
 * With initial metrics the provider renders its children at once instead of waiting for a native
 * measurement.
 */
const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 40, right: 0, bottom: 30, left: 0 } };
const show = (content: ReactNode) => render(<SafeAreaProvider initialMetrics={metrics}>{content}</SafeAreaProvider>);

test('a text written over several lines is looked up as one sentence, and follows the language', async () => {
  // The line break and the indentation are the point: they must fold into one space before the
  // sentence can be found for translation.
  const text = `Apasă pentru
    a continua`;
  const blank = '  ';
  show(
    <>
      <CopyText>{text}</CopyText>
      <CopyText testID="blank">{blank}</CopyText>
      <CopyText testID="number">{7}</CopyText>
    </>,
  );
  expect(screen.getByText('Apasă pentru a continua')).toBeTruthy();
  // Nothing is rendered again by hand here; the mounted text itself has to follow the change.
  await act(() => changeLanguage('en'));
  expect(screen.getByText('Tap to continue')).toBeTruthy();
  expect(screen.getByTestId('blank').props.children).toBe(blank);
  expect(screen.getByTestId('number')).toHaveTextContent('7');
  await act(() => changeLanguage('ro'));
});

test('a question closes before it acts, and cancelling only closes', () => {
  // Both callbacks write to one list, so their order shows: cancelling adds 'close', confirming
  // adds 'close' and then 'confirm'.
  const calls: string[] = [];
  show(
    <ConfirmDialog
      visible
      title="Renunți?"
      confirmLabel="Renunță"
      onClose={() => calls.push('close')}
      onConfirm={() => calls.push('confirm')}
    />,
  );
  fireEvent.press(screen.getByRole('button', { name: 'Anulează' }));
  expect(calls).toEqual(['close']);
  fireEvent.press(screen.getByRole('button', { name: 'Renunță' }));
  expect(calls).toEqual(['close', 'close', 'confirm']);
});

test('a button that is off says so and does nothing', () => {
  const onPress = jest.fn();
  show(<Button isDisabled label="Trimite" onPress={onPress} />);
  fireEvent.press(screen.getByRole('button', { name: 'Trimite', disabled: true }));
  expect(onPress).not.toHaveBeenCalled();
});

test('a field speaks its label and its error', () => {
  show(<TextField label="Motiv" description="Pe scurt" error="Scrie un motiv." />);
  // A description is given too, but the error takes its place as the spoken hint.
  expect(screen.getByLabelText('Motiv').props.accessibilityHint).toBe('Scrie un motiv.');
  expect(screen.getByText('Scrie un motiv.')).toBeTruthy();
});

test('a jelly surface answers the hand only while it is on', () => {
  const felt = jest.spyOn(haptics, 'impact').mockImplementation();
  const onPress = jest.fn();
  show(
    <>
      <LiquidPressable accessibilityLabel="on" onPress={onPress} />
      <LiquidPressable disabled accessibilityLabel="off" onPress={onPress} />
    </>,
  );
  // fireEvent.press does not raise pressIn, so the touch is fired separately. Of the two surfaces
  // only "on" may count, which makes one impact and one press.
  for (const name of ['on', 'off']) {
    fireEvent(screen.getByRole('button', { name }), 'pressIn');
    fireEvent.press(screen.getByRole('button', { name }));
  }
  expect(felt).toHaveBeenCalledTimes(1);
  expect(onPress).toHaveBeenCalledTimes(1);
  felt.mockRestore();
});

test('a row speaks as one, and is a button only when it leads somewhere', () => {
  show(
    <>
      <ListRow ion="time-outline" title="Ore" detail="168 h" />
      <ListRow ion="time-outline" title="Limbă" detail="" onPress={() => undefined} />
    </>,
  );
  expect(screen.getByLabelText('Ore, 168 h').props.accessibilityRole).toBeUndefined();
  expect(screen.getAllByRole('button')).toEqual([screen.getByRole('button', { name: 'Limbă' })]);
});

test('a search can be cleared, and an empty list offers an action only when it has one', () => {
  const onChangeText = jest.fn();
  const { rerender, unmount } = render(<WorkerSearchField value="" placeholder="Caută" onChangeText={onChangeText} />);
  expect(screen.queryByRole('button')).toBeNull();
  rerender(<WorkerSearchField value="nord" placeholder="Caută" onChangeText={onChangeText} />);
  fireEvent.press(screen.getByRole('button', { name: 'Șterge căutarea' }));
  expect(onChangeText.mock.calls).toEqual([['']]);
  unmount();
  // A label without a handler is no action, so no button may appear.
  render(<WorkerListEmpty icon="search" title="Nimic" body="Încearcă altfel" actionLabel="Toate" />);
  expect(screen.queryByRole('button')).toBeNull();
});

test.each([undefined, 'Ale tale'])('what a page says of itself stays above what scrolls (subtitle: %s)', (subtitle) => {
  const action = <Button label="Adaugă" />;
  show(
    <Page action={action} subtitle={subtitle} title="Locuri">
      <Text>Hala</Text>
    </Page>,
  );
  // The lookup by type throws unless there is exactly one ScrollView, so the page may not nest a
  // second one.
  const scrolls = within(screen.UNSAFE_getByType(ScrollView));
  scrolls.getByText('Hala');
  for (const text of ['Locuri', 'Adaugă', subtitle ?? 'Locuri']) {
    // Proves that the text is on the screen at all; otherwise its absence from the scrolling part
    // would prove nothing. Without a subtitle the title is simply checked twice.
    screen.getByText(text);
    expect(scrolls.queryByText(text)).toBeNull();
  }
});

test.each<[string, () => unknown]>([
  ['arrow', () => fireEvent.press(screen.getByRole('button', { name: 'Înapoi' }))],
  ['phone’s key', () => expect(offerBackKey()).toBe(true)],
])('the first screen of the stack leads back to the tabs, by its %s', (_, goBack) => {
  // Both rows of the table share these mocks, and mockReset clears their return values as well as
  // their counts.
  for (const way of Object.values(mockRouter)) way.mockReset();
  const { rerender } = render(<ScreenHeader title="Locuri" />);
  // Set after rendering, so the header has to ask when it is pressed and not remember an earlier
  // answer.
  mockRouter.canGoBack.mockReturnValue(false);
  goBack();
  expect(mockRouter.replace.mock.calls).toEqual([['/(tabs)']]);
  mockRouter.canGoBack.mockReturnValue(true);
  goBack();
  expect(mockRouter.back).toHaveBeenCalledTimes(1);
  const onBack = jest.fn();
  rerender(<ScreenHeader title="Locuri" onBack={onBack} />);
  goBack();
  // A handler of the screen's own takes over: it is called once, and the router's count stays at
  // the one from before.
  expect([onBack.mock.calls.length, mockRouter.back.mock.calls.length]).toEqual([1, 1]);
});

// Pins names to palette positions, so that a change of the calculation cannot recolour people
// unnoticed. Case and a leading space count: 'Dulgher' gives 0 but 'dulgher' 1, 'Zidar' gives 1
// but ' Zidar' 0. A missing name gets 0.
test.each([
  ['abc', 0],
  ['Dulgher', 0],
  ['dulgher', 1],
  ['Zidar', 1],
  [' Zidar', 0],
  [undefined, 0],
])('the name %j keeps its colours', (name, index) => {
  expect(paletteIndex(name)).toBe(index);
});

test('a counter shows its number at once', () => {
  // No timers are advanced, so each value must show right after its render. Halves go up: 7.5
  // becomes 8, and 8.25 with one decimal becomes 8.3.
  const { rerender } = render(<AnimatedCounter value={7.5} />);
  expect(screen.getByText('8')).toBeTruthy();
  rerender(<AnimatedCounter value={8.25} decimals={1} prefix="~" suffix=" h" />);
  expect(screen.getByText('~8.3 h')).toBeTruthy();
  rerender(<AnimatedCounter value={9} formatValue={(value) => `${value} ore`} />);
  expect(screen.getByText('9 ore')).toBeTruthy();
});

test('a password is hidden until it is asked for', () => {
  // Although secureTextEntry is passed as false, the field must start hidden; the button then
  // reveals it. The hint gives way to the error.
  show(<Input label="Parolă" secureTextEntry={false} error="Prea scurtă" hint="Opt semne" />);
  expect(screen.getByLabelText('Parolă').props.secureTextEntry).toBe(true);
  fireEvent.press(screen.getByRole('button', { name: 'Arată parola' }));
  expect(screen.getByLabelText('Parolă').props.secureTextEntry).toBe(false);
  expect(screen.queryByText('Opt semne')).toBeNull();
});

test('rows open one at a time, or several at once', () => {
  // The loose Text is no AccordionItem; the accordion has to accept such a child among its rows.
  const accordion = (allowMultiple: boolean) => (
    <Accordion allowMultiple={allowMultiple}>
      <Text>between</Text>
      <AccordionItem title="A">
        <Text>in A</Text>
      </AccordionItem>
      <AccordionItem title="B">
        <Text>in B</Text>
      </AccordionItem>
    </Accordion>
  );
  const press = (title: string) => fireEvent.press(screen.getByRole('button', { name: title }));
  // Lists the bodies now rendered, in the order A, B, whichever was opened first.
  const open = () => ['in A', 'in B'].filter((text) => screen.queryByText(text));

  const { unmount } = render(accordion(false));
  press('A');
  press('B');
  expect(open()).toEqual(['in B']);
  press('B');
  expect(open()).toEqual([]);
  unmount();
  render(accordion(true));
  press('A');
  press('B');
  expect(open()).toEqual(['in A', 'in B']);
});

/**
 * Thirteen options are enough to be put behind a button, while the first three are shown as chips.
 */
const SITES = Array.from({ length: 13 }, (_, index) => ({ value: index, text: `Bloc ${index}` }));

test('a screen reader tells a notice, a link, the chosen chip and a list behind a button for what they are', () => {
  const choice = { label: 'Alege locația', chosen: 1, onChoose: jest.fn() };
  show(
    <>
      <MessageBanner message={{ kind: 'success', text: 'Documentul a fost confirmat.' }} />
      <TextLink accessibilityRole="link" label="Termeni" onPress={jest.fn()} />
      <Choices {...choice} options={SITES.slice(0, 3)} />
      <Choices {...choice} options={SITES} />
    </>,
  );
  expect(screen.getByRole('alert')).toHaveTextContent(/Documentul a fost confirmat\./);
  screen.getByRole('link', { name: 'Termeni' });
  // The query fails on a second match, so the closed list may not expose a radio for 'Bloc 1' as
  // well.
  screen.getByRole('radio', { name: 'Bloc 1', selected: true });
  screen.getByRole('button', { name: 'Alege locația', expanded: false });
});

test('a chosen name that needs two lines begins beside its icon, as a short one does', () => {
  show(<Choices chosen={1} onChoose={jest.fn()} options={SITES} />);
  expect(StyleSheet.flatten(screen.getByText('Bloc 1').props.style)).toMatchObject({ flexGrow: 1, textAlign: 'left' });
});
