/*
 * Shows badges, streaks, characters, rings and rewards with sample numbers, and lets three buttons
 * drive the parts that move. One state holds the hours behind the large ring and the profile card.
 * The other names the reward on show, which the popup and the coins clear through the same
 * callback.
 */
import { useState } from 'react';
import { Button } from '@/components/Button';
import {
  AchievementPopup,
  ActivityRing,
  Character,
  CoinBurst,
  HeroProfileCard,
  LevelBadge,
  LevelIndicator,
  MiniActivityRing,
  type PopupAchievement,
  StatusIndicator,
  StreakBadge,
  StreakFire,
  StreakMilestone,
} from '@/components/unused/engagement';
import { row, Section } from './Section';

/**
 * The numbers double as React keys in the list below, so they must stay distinct; the same holds
 * for the streaks.
 */
const LEVELS = [3, 12, 30, 42, 75];
const STREAKS = [3, 7, 12, 45, 120];
/**
 * The const assertion keeps the literal names, so each one type-checks as the state of both the
 * character and the indicator beside it.
 */
const MOODS = ['idle', 'working', 'sleeping', 'celebrating', 'wave', 'thinking'] as const;
/**
 * The spread comes first so that the gap of 26 replaces the 10 in row.
 */
const roomy = { ...row, gap: 26, padding: 12 };

const achievement: PopupAchievement = {
  icon: 'flame',
  rarity: 'legendary',
  title: 'O lună întreagă',
  description: 'Treizeci de zile lucrate la rând.',
  xpReward: 500,
};

/** Levels, streaks and rewards. No screen shows them. */
export function EngagementPieces() {
  // A press adds one and wraps at ten: 4.5 becomes 5.5, and later 9.5 becomes 0.5. Against the
  // goal of 8 the ring starts at 0.5625 and reaches 1.1875, so it is also shown past full.
  const [hours, setHours] = useState(4.5);
  // A single value, so the popup and the coins are never both asked for at once.
  const [shown, setShown] = useState<'popup' | 'coins' | null>(null);
  const hide = () => setShown(null);
  return (
    <Section id="engagement" title="Niveluri și răsplăți">
      <div style={roomy}>
        {LEVELS.map((level) => (
          <LevelBadge key={level} level={level} />
        ))}
        <LevelBadge level={12} size="small" />
        <LevelIndicator level={12} />
      </div>
      <div style={row}>
        {STREAKS.map((streak) => (
          <StreakFire key={streak} streak={streak} />
        ))}
        <StreakBadge streak={3} />
        <StreakBadge streak={12} />
      </div>
      <StreakMilestone nextMilestone={10} streak={7} />
      <div style={roomy}>
        {MOODS.map((mood) => (
          <div key={mood} style={row} title={mood}>
            <Character size={64} state={mood} />
            <StatusIndicator state={mood} />
          </div>
        ))}
      </div>
      <div style={roomy}>
        <ActivityRing showPercentage currentHours={hours} progress={hours / 8} size={160} />
        <MiniActivityRing label="săptămâna" progress={0.456} />
      </div>
      <HeroProfileCard characterState="working" goalHours={8} hoursToday={hours} level={7} streak={5} />
      <div style={{ ...row, position: 'relative' }}>
        <Button size="sm" variant="secondary" label="Încă o oră" onPress={() => setHours((hours + 1) % 10)} />
        <Button size="sm" variant="secondary" label="Răsplată" onPress={() => setShown('popup')} />
        <Button size="sm" variant="secondary" label="Monede" onPress={() => setShown('coins')} />
        <CoinBurst active={shown === 'coins'} onComplete={hide} value={50} x={180} y={0} />
      </div>
      <AchievementPopup achievement={achievement} onDismiss={hide} visible={shown === 'popup'} />
    </Section>
  );
}
