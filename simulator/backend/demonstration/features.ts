export { seedOfficePapers } from './officePapers';
export { seedPastWork } from './pastWork';
