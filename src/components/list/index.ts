export { matchesWorkerSearch } from '@/utils/workerSearch';
export { InitialsAvatar, initialsFromName } from './InitialsAvatar';
export { IconBadge, ListRow } from './ListRow';
export { ListTitle, WorkerListEmpty, WorkerListFilters, WorkerListHeader } from './WorkerList';
export { WorkerSearchField } from './WorkerSearchField';
