export { reconcileCandidateReceipts } from './candidateReceipts';
export { readFinalCandidateSeal, validateFinalCandidate } from './finalSeal';
