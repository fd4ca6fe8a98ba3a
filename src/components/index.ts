// For screens. A component takes its neighbours from their own modules, or this one becomes a circle.

export { Accordion, AccordionItem } from './Accordion';
export { AnimatedCounter } from './AnimatedCounter';
export { DisputeModal } from './disputes/DisputeModal';
export { ProjectDetailModal } from './fieldWork/ProjectDetailModal';
export { TaskDetailModal } from './fieldWork/TaskDetailModal';
export { HoldButton } from './HoldButton';
export { Modal } from './Modal';
export { SessionExpiredModal } from './SessionExpiredModal';
export { ShimmerCard, ShimmerListItem, ShimmerLoader } from './ShimmerLoader';
export { SuccessOverlay } from './SuccessOverlay';
export { Toast, ToastContainer } from './Toast';
export { ActivityRecordingView } from './unused/ActivityRecordingView';
export { AnimatedPontajIcon, AnimatedTabIcon } from './unused/AnimatedTabIcon';
export { Badge } from './unused/classic/Badge';
export { Button } from './unused/classic/Button';
export { Card } from './unused/classic/Card';
export { Input } from './unused/classic/Input';
export { GreetingHeader, PageHeader } from './unused/classic/PageHeader';
export { ProgressBar, SimpleProgressBar } from './unused/classic/ProgressBar';
export { LiveBadge, SectionHeader } from './unused/classic/SectionHeader';
export { SoftCard } from './unused/classic/SoftCard';
export { StatPill } from './unused/classic/StatPill';
export { ErrorState, GPSOffError, GPSPermissionError, NetworkError, OutsideGeofenceError } from './unused/ErrorState';
export {
  AchievementPopup,
  ActivityRing,
  Character,
  CoinBurst,
  HeroProfileCard,
  LevelBadge,
  LevelIndicator,
  MiniActivityRing,
  StatusIndicator,
  StreakBadge,
  StreakFire,
  StreakMilestone,
} from './unused/engagement';
export { FlipTimer } from './unused/FlipTimer';
export { GlassBackground, GlassmorphCard, GlassStatCard } from './unused/GlassmorphCard';
export { LottieAnimation } from './unused/LottieAnimation';
export { MiniChart } from './unused/MiniChart';
export { PhotoVerification } from './unused/PhotoVerification';
export { RadialProgress } from './unused/RadialProgress';
export { StatPod, StatPodRow } from './unused/StatPod';
export { SyncStatusBanner, SyncStatusBar } from './unused/syncStatus';
export { TaskCard, TaskList } from './unused/TaskCard';
export { TeamAvatars } from './unused/TeamAvatars';
