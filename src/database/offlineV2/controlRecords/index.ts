export { getOrCreateOfflineV2DatabaseEpoch, RECOVERY_DATABASE_EPOCH_KEY } from './databaseEpoch';
export {
  type LocalRecoveryBinding,
  type LocalRecoveryChallenge,
  type LocalRecoveryControl,
  type LocalRecoveryInvalidationReason,
  parseLocalRecoveryChallenge,
  parseLocalRecoveryControl,
} from './localRecoveryRecords';
export * from './nativeLocalRecovery';
export * from './restoreCaptureHold';
