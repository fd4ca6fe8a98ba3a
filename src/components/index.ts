// For screens. A component takes its neighbours from their own modules, or this one becomes a circle.

export { Accordion, AccordionItem } from './Accordion';
export { AnimatedCounter } from './AnimatedCounter';
export { Badge } from './classic/Badge';
export { Button } from './classic/Button';
export { Card } from './classic/Card';
export { Input } from './classic/Input';
export { SoftCard } from './classic/SoftCard';
export { ErrorState, GPSOffError, GPSPermissionError, NetworkError, OutsideGeofenceError } from './ErrorState';
export { HoldButton } from './HoldButton';
export { MiniChart } from './MiniChart';
export { Modal } from './Modal';
export { RadialProgress } from './RadialProgress';
export { SessionExpiredModal } from './SessionExpiredModal';
export { ShimmerCard, ShimmerListItem, ShimmerLoader } from './ShimmerLoader';
export { SuccessOverlay } from './SuccessOverlay';
export { SyncStatusBanner, SyncStatusBar } from './syncStatus';
export { Toast, ToastContainer } from './Toast';
