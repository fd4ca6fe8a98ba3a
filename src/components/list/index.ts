export { matchesWorkerSearch } from '@/utils/workerSearch';
export { InitialsAvatar, initialsFromName } from './InitialsAvatar';
export { IconBadge, ListRow } from './ListRow';
export { WorkerListEmpty, WorkerListFilters, WorkerListHeader, WorkerSearchField } from './WorkerList';
