/*
 * Checks what the hand and the ear get. The haptic services are the shared instances of the
 * application, and spies on the haptics port write each effect into `felt`; sounds run through a
 * port and a store made here, which write into `heard`. Fake timers let a test stop in the middle
 * of a pattern. As the instances outlive a test, one that turns a switch off may have to turn it
 * on again.
 */
import { haptics } from '#platform/haptics';
import { keyValue } from '#platform/keyValue';
import type { SoundsPort } from '#platform/sounds';
import { feedback, hapticFeedbackService, hapticService } from '.';
import { UiSounds } from './uiSounds';

let felt: string[];

beforeEach(() => {
  jest.useFakeTimers();
  felt = [];
  jest.spyOn(haptics, 'impact').mockImplementation((style) => void felt.push(style));
  jest.spyOn(haptics, 'selection').mockImplementation(() => void felt.push('selection'));
  jest.spyOn(haptics, 'notification').mockImplementation((kind) => void felt.push(kind));
  jest.spyOn(haptics, 'vibrate').mockImplementation((pattern) => void felt.push(pattern.join(' ')));
});

afterEach(() => {
  // Ends pauses and timers that a test left open, before the real clock returns.
  hapticService.destroy();
  hapticFeedbackService.destroy();
  jest.useRealTimers();
  jest.restoreAllMocks();
});

test('a pattern plays its steps in their time', async () => {
  // Not awaited here, as the promise settles only when the fake clock moves.
  const finished = hapticFeedbackService.exitWorkSite();
  expect(felt).toEqual(['light']);
  // The second step is due at 80 ms, so at 79 only the first has been felt.
  await jest.advanceTimersByTimeAsync(79);
  expect(felt).toEqual(['light']);
  // 79 + 161 = 240: the steps fall at 0, 80 and 160, and the pause that closes the pattern ends at
  // 240, which lets `finished` settle.
  await jest.advanceTimersByTimeAsync(161);
  await finished;
  expect(felt).toEqual(['light', 'light', 'light']);
});

test.each([
  ['switched off', () => hapticFeedbackService.setEnabled(false)],
  ['destroyed', () => hapticFeedbackService.destroy()],
])('a pattern whose service is %s during a pause ends there', async (_how, stop) => {
  const finished = hapticFeedbackService.morningReminder();
  // Inside the first pause, which lasts 150 ms after the heavy step.
  await jest.advanceTimersByTimeAsync(50);
  await stop();
  // Longer than the whole pattern, so a step that still came would be seen. When destroyed the
  // pause ends at once; when switched off it runs out and the switch is asked then.
  await jest.advanceTimersByTimeAsync(1000);
  await finished;
  expect(felt).toEqual(['heavy']);
  // Destroying leaves this switch alone, but the other case turned it off for the tests that
  // follow.
  await hapticFeedbackService.setEnabled(true);
});

test('a gesture switched off half-way stays half', async () => {
  // The medium impact comes at once and the success 100 ms later, by which time the switch is off.
  await hapticService.checkIn();
  hapticService.setEnabled(false);
  await jest.advanceTimersByTimeAsync(500);
  await hapticService.levelUp();
  expect(felt).toEqual(['medium']);
  hapticService.setEnabled(true);
  await hapticService.holdComplete();
  expect(felt).toEqual(['medium', 'success', '0 50 50 50']);
});

test('a switch that cannot be stored still switches, and fails nowhere', async () => {
  const write = jest.spyOn(keyValue, 'setItem').mockRejectedValue(new Error('full'));
  hapticService.setEnabled(false);
  // Gives both rejected writes the chance to settle while the test still runs.
  await jest.advanceTimersByTimeAsync(0);
  // One write for each service, since the switch of `hapticService` also sets the other one.
  expect(write).toHaveBeenCalledTimes(2);
  expect([hapticService.isEnabled(), hapticFeedbackService.isEnabled()]).toEqual([false, false]);
  hapticService.setEnabled(true);
});

test('feedback does not ask the haptic switch, and ignores what it does not know', () => {
  hapticService.setEnabled(false);
  feedback('navigate');
  // A name that every plain object inherits; looked up in a plain object it would find a function.
  feedback('toString' as 'tap');
  expect(felt).toEqual(['light']);
});

describe('sounds', () => {
  let heard: string[];
  const port: SoundsPort = {
    respectSilence: async () => undefined,
    createPlayer: (name, volume) => ({
      seekToStart: async () => void heard.push(`rewind ${name}`),
      play: () => void heard.push(`play ${name} at ${volume}`),
    }),
  };
  // A store that always reads the same value and forgets what is written.
  const storeWith = (value: string | null) => ({ getItem: async () => value, setItem: async () => undefined });

  beforeEach(() => {
    heard = [];
  });

  test('start from the beginning at each play', async () => {
    const sounds = new UiSounds(storeWith(null), port);
    await Promise.all([sounds.play('success'), sounds.play('success')]);
    // Both plays rewind before either sounds, as each waits for its own rewind.
    expect(heard).toEqual(['rewind success', 'rewind success', 'play success at 0.35', 'play success at 0.35']);
  });

  test('stay off from the first one on when the worker switched them off', async () => {
    await new UiSounds(storeWith('false'), port).play('success');
    expect(heard).toEqual([]);
  });

  test('follow a switch pressed while the stored choice is being read', async () => {
    // Takes the resolver of the read, so the test decides when the stored value arrives.
    let answer: (value: string) => void = () => undefined;
    const getItem = () =>
      new Promise<string>((resolve) => {
        answer = resolve;
      });
    const sounds = new UiSounds({ getItem, setItem: async () => undefined }, port);
    const playing = sounds.play('send');
    await sounds.setEnabled(true);
    // The older stored choice arrives after the switch was pressed and must not undo it.
    answer('false');
    await playing;
    expect(heard).toContain('play send at 0.35');
  });

  test('are silent where audio does not start', async () => {
    const broken: SoundsPort = {
      ...port,
      createPlayer: () => {
        throw new Error('no output');
      },
    };
    const store = {
      getItem: () => Promise.reject(new Error('disk')),
      setItem: () => Promise.reject(new Error('disk')),
    };
    const sounds = new UiSounds(store, broken);
    // Resolves although the stored choice cannot be read and no player can be made.
    await sounds.play('error');
    await sounds.setEnabled(false);
    expect(await sounds.isEnabled()).toBe(true);
    expect(heard).toEqual([]);
  });
});
