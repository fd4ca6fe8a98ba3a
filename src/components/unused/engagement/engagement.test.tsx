/*
 * Renders the pieces of this folder through its index and checks the texts they show, when the
 * level glow appears, when an achievement goes away and how often a burst of coins completes. Time
 * is faked and the reduced motion hook is mocked, so a test picks the setting first, then renders,
 * then moves the clock by hand.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import type { ReactElement } from 'react';
import { haptics } from '#platform/haptics';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import {
  AchievementPopup,
  ActivityRing,
  CoinBurst,
  HeroProfileCard,
  LevelBadge,
  LevelIndicator,
  MiniActivityRing,
  StreakFire,
  StreakMilestone,
} from '.';

jest.mock('@/hooks/useReducedMotion');

const wantStillness = (isWanted: boolean) => jest.mocked(useReducedMotion).mockReturnValue(isWanted);
/**
 * Wrapped in act so that updates set off by the timers are applied before the next expectation.
 */
const pass = (ms: number) => act(() => void jest.advanceTimersByTime(ms));
/**
 * Keeps texts with a letter, a digit or the tick, which leaves out the glyphs that icons are drawn
 * with. The pieces of one text are joined, and the order on screen is kept.
 */
const shownTexts = () => screen.queryAllByText(/[\w✓]/).map(({ children }) => children.join(''));

// Loaded beforehand, so that icons need not wait for their font in the middle of a test.
beforeAll(() => Ionicons.loadFont());
beforeEach(() => {
  jest.useFakeTimers();
  wantStillness(false);
});
afterEach(() => jest.useRealTimers());

// Many rows sit beyond an edge: level 150 is past the last tier, 15 days are past a milestone of
// 10, and a goal of 0 hours must not show NaN. The comparison covers the order of the texts as
// well.
test.each<[ReactElement, string[]]>([
  [<LevelBadge key="a" level={150} />, ['150', 'Debutant']],
  [<LevelBadge key="b" level={16} size="small" />, []],
  [<LevelIndicator key="c" level={7} />, ['Nv.7']],
  [<StreakFire key="d" streak={12} />, ['12', 'Pe val!']],
  [<StreakFire key="e" streak={12} animated={false} />, ['12']],
  [<StreakMilestone key="f" streak={15} nextMilestone={10} />, ['15', '15/10 zile']],
  [<ActivityRing key="g" progress={-0.5} showPercentage />, ['0%', '0.0 / 8h']],
  [<ActivityRing key="h" progress={1.7} showPercentage currentHours={9} />, ['100%', '9.0 / 8h', '✓']],
  [<MiniActivityRing key="i" progress={1.5} label="ore" />, ['150', 'ORE']],
  [
    <HeroProfileCard key="j" level={101} streak={0} hoursToday={0} goalHours={0} />,
    ['0.0h / 0h', 'Niv.101', 'Profesionist'],
  ],
])('what a piece says, case %#', (piece, texts) => {
  render(piece);
  expect(shownTexts()).toEqual(texts);
});

// The two sides of the threshold, then the threshold again with motion reduced.
test.each([
  [29, false, 0],
  [30, false, 1],
  [30, true, 0],
])('level %i, less motion %s: %i glow', (level, isStill, glows) => {
  wantStillness(isStill);
  render(<LevelBadge level={level} />);
  expect(screen.queryAllByTestId('level-glow')).toHaveLength(glows);
});

describe('an achievement', () => {
  const achievement = { icon: 'star', rarity: 'rare', title: 'Prima zi', description: 'Gata', xpReward: 50 } as const;

  // With motion the wait is the 4000 ms of the still case plus 200 ms, the same 200 ms that pass
  // after a tap.
  test.each([
    ['by itself', false, false, 4200],
    ['by itself, without motion', true, false, 4000],
    ['at a tap', false, true, 200],
  ])('goes away %s', (_, isStill, isTapped, afterMs) => {
    wantStillness(isStill);
    const onDismiss = jest.fn();
    render(<AchievementPopup visible achievement={achievement} onDismiss={onDismiss} />);
    if (isTapped) fireEvent.press(screen.getByText('Prima zi'));
    // Stopping one millisecond short and then taking that last one pins the exact moment.
    pass(afterMs - 1);
    expect(onDismiss).not.toHaveBeenCalled();
    pass(1);
    expect(onDismiss).toHaveBeenCalledTimes(1);
  });

  test('that is none is neither seen nor felt', () => {
    // Cleared because the spy is not restored here and could still hold calls from before.
    const felt = jest.spyOn(haptics, 'notification').mockClear();
    render(<AchievementPopup visible achievement={null} onDismiss={jest.fn()} />);
    expect([screen.toJSON(), felt.mock.calls]).toEqual([null, []]);
  });
});

test.each([
  [false, 3],
  [true, 0],
])('coins fly once for each switching on (less motion: %s)', (isStill, coins) => {
  wantStillness(isStill);
  const onComplete = jest.fn();
  render(<CoinBurst active count={3} onComplete={onComplete} />);
  // Changes the count while the switch stays on: the three coins must remain and no second burst
  // may start.
  screen.rerender(<CoinBurst active count={9} onComplete={onComplete} />);
  expect(screen.queryAllByTestId('coin')).toHaveLength(coins);
  // Ample time: the last of three coins waits at most 110 ms and is gone 800 ms later.
  pass(2000);
  expect(onComplete).toHaveBeenCalledTimes(1);
});
