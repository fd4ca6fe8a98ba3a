/*
 * Exercises the error boundary through its screen, with faked time and content that fails on
 * command. Each test sets the shared variable thrown, renders Content inside the boundary, and
 * then presses the button or moves the clock on. Setting thrown to null between two presses makes
 * the next accepted retry succeed, which is how the tests tell an accepted retry from a refused
 * one.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';
import { updates } from '#platform/updates';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { ErrorBoundary } from '.';

/**
 * The value sits in an object so that throwing undefined or null differs from throwing nothing at
 * all.
 */
let thrown: { value: unknown } | null;

function Content() {
  if (thrown) throw thrown.value;
  return <Text>content</Text>;
}

/**
 * Presses the screen's single main button. Once the retries are used up the same test id belongs
 * to the restart, so this helper triggers that as well.
 */
const retry = () => fireEvent.press(screen.getByTestId('error-boundary-retry-btn'));
const wait = (milliseconds: number) => act(() => jest.advanceTimersByTime(milliseconds));

beforeEach(() => {
  jest.useFakeTimers();
  jest.spyOn(console, 'error').mockImplementation();
  // Set anew for every test, because several of them end with thrown at null or at another value.
  thrown = { value: new Error('Network timeout') };
});
afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

test('a failure that keeps coming back can be retried three times, five seconds apart, and then needs a restart', () => {
  render(
    <ErrorBoundary>
      <Content />
    </ErrorBoundary>,
  );
  // Every retry throws the same message again, so the count goes 1, 2, 3 and is not reset. At 3
  // the screen changes from retry to restart.
  for (let retries = 0; retries < 3; retries += 1) {
    expect(screen.getByText('Încercați din nou')).toBeTruthy();
    retry();
    wait(5000);
  }
  expect(screen.getByText('Problema persistă')).toBeTruthy();
  expect(screen.getByText('Repornește aplicația')).toBeTruthy();
});

test('a retry too soon after the last one is refused', () => {
  render(
    <ErrorBoundary>
      <Content />
    </ErrorBoundary>,
  );
  retry();
  // From here the content would render, so its absence after the next press proves that the press
  // was refused.
  thrown = null;
  wait(3000);
  retry();
  expect(screen.queryByText('content')).toBeNull();
  // 3000 and 2000 make the full 5000 since the accepted retry. The refused press did not start the
  // wait again.
  wait(2000);
  retry();
  expect(screen.getByText('content')).toBeTruthy();
});

test('another failure starts counting anew', () => {
  render(
    <ErrorBoundary>
      <Content />
    </ErrorBoundary>,
  );
  for (let retries = 0; retries < 2; retries += 1) {
    retry();
    wait(5000);
  }
  // The third retry raises the count to 3, but the new message sets it back to 0, and the fourth
  // press makes it 1. Without that reset the screen would offer the restart here.
  thrown = { value: new Error('Another') };
  retry();
  wait(5000);
  retry();
  expect(screen.getByText('Încercați din nou')).toBeTruthy();
});

test('a restart that fails brings the content back', async () => {
  jest.spyOn(updates, 'reload').mockRejectedValue(new Error('no updates here'));
  render(
    <ErrorBoundary>
      <Content />
    </ErrorBoundary>,
  );
  for (let retries = 0; retries < 3; retries += 1) {
    retry();
    wait(5000);
  }
  thrown = null;
  // The asynchronous act lets the rejected restart settle, and the state that it clears be drawn,
  // before the next line looks.
  await act(async () => retry());
  expect(screen.getByText('content')).toBeTruthy();
});

test.each([
  ['a text', 'plain text', 'plain text'],
  ['nothing', undefined, 'undefined'],
  ['null', null, 'null'],
  ['an object without a text form', Object.create(null), ''],
])('%s can be thrown too', (_what, value, message) => {
  // The last case has no toString, so turning it into text throws, and the report gets an empty
  // message.
  thrown = { value };
  // Both the report and the listener fail here: neither may keep the other from being called or
  // the error screen from appearing.
  const report = jest.spyOn(errorReportingService, 'captureException').mockImplementation(() => {
    throw new Error('reporting is broken');
  });
  const onError = jest.fn(() => {
    throw new Error('the listener is broken');
  });
  render(
    <ErrorBoundary onError={onError}>
      <Content />
    </ErrorBoundary>,
  );
  expect(screen.getByTestId('error-boundary-screen')).toBeTruthy();
  expect(report).toHaveBeenCalledWith(
    expect.objectContaining({ message }),
    expect.objectContaining({ source: 'ErrorBoundary', componentStack: expect.stringContaining('ErrorBoundary') }),
  );
  expect(onError).toHaveBeenCalledTimes(1);
});

test('a fallback takes the place of the error screen, and the details open on demand', () => {
  const { unmount } = render(
    <ErrorBoundary fallback={<Text>instead</Text>}>
      <Content />
    </ErrorBoundary>,
  );
  expect(screen.getByText('instead')).toBeTruthy();
  unmount();
  render(
    <ErrorBoundary showDetails>
      <Content />
    </ErrorBoundary>,
  );
  // The component stack is the text that names ErrorBoundary, so finding that name means that the
  // details are open.
  expect(screen.queryByText(/ErrorBoundary/)).toBeNull();
  fireEvent.press(screen.getByTestId('error-boundary-details-toggle'));
  expect(screen.getByText(/ErrorBoundary/)).toBeTruthy();
});
