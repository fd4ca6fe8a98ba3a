export { activateRestoreCandidate } from './activation';
export { RESTORE_ACTIVATION_KEY, readActivatedRestore } from './activationRecord';
export { restoreActivationTarget } from './activationTarget';
