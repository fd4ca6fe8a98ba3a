export { matchesWorkerSearch } from '@/utils/workerSearch';
export { InitialsAvatar, initialsFromName } from './InitialsAvatar';
export { IconBadge, ListRow } from './ListRow';
export { WorkerListEmpty, WorkerListFilters, WorkerListHeader } from './WorkerList';
export { WorkerSearchField } from './WorkerSearchField';
