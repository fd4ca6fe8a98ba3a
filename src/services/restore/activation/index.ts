export { activateRestoreCandidate } from './activation';
export { readActivatedRestore, restoreActivationKey } from './activationRecord';
export { restoreActivationTarget } from './activationTarget';
