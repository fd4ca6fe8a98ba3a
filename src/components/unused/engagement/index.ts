export { AchievementPopup, type AchievementRarity, type PopupAchievement } from './AchievementPopup';
export { ActivityRing, MiniActivityRing } from './ActivityRing';
export { Character, type CharacterState, StatusIndicator } from './Character';
export { CoinBurst } from './CoinBurst';
export { HeroProfileCard } from './HeroProfileCard';
export { LevelBadge, LevelIndicator } from './LevelBadge';
export { StreakBadge, StreakFire, StreakMilestone } from './StreakFire';
