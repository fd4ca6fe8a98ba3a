// For screens. A component takes its neighbours from their own modules, or this one becomes a circle.

export { Accordion, AccordionItem } from './Accordion';
export { ActivityRecordingView } from './ActivityRecordingView';
export { AnimatedCounter } from './AnimatedCounter';
export { AnimatedPontajIcon, AnimatedTabIcon } from './AnimatedTabIcon';
export { Badge } from './classic/Badge';
export { Button } from './classic/Button';
export { Card } from './classic/Card';
export { Input } from './classic/Input';
export { GreetingHeader, PageHeader } from './classic/PageHeader';
export { ProgressBar, SimpleProgressBar } from './classic/ProgressBar';
export { LiveBadge, SectionHeader } from './classic/SectionHeader';
export { SoftCard } from './classic/SoftCard';
export { StatPill } from './classic/StatPill';
export { DisputeModal } from './disputes/DisputeModal';
export { ErrorState, GPSOffError, GPSPermissionError, NetworkError, OutsideGeofenceError } from './ErrorState';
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
} from './engagement';
export { FlipTimer } from './FlipTimer';
export { ProjectDetailModal } from './fieldWork/ProjectDetailModal';
export { TaskDetailModal } from './fieldWork/TaskDetailModal';
export { GlassBackground, GlassmorphCard, GlassStatCard } from './GlassmorphCard';
export { HoldButton } from './HoldButton';
export { LottieAnimation } from './LottieAnimation';
export { MiniChart } from './MiniChart';
export { Modal } from './Modal';
export { PhotoVerification } from './PhotoVerification';
export { RadialProgress } from './RadialProgress';
export { SessionExpiredModal } from './SessionExpiredModal';
export { ShimmerCard, ShimmerListItem, ShimmerLoader } from './ShimmerLoader';
export { StatPod, StatPodRow } from './StatPod';
export { SuccessOverlay } from './SuccessOverlay';
export { SyncStatusBanner, SyncStatusBar } from './syncStatus';
export { TaskCard, TaskList } from './TaskCard';
export { TeamAvatars } from './TeamAvatars';
export { Toast, ToastContainer } from './Toast';
