import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ListPage, PagedList, PagedListState } from '@/services/foundation/pagedList';
import { useLatest } from './useLatest';

/** Keeps a list up to date while the component is shown and has a scope for it. The key names the scope. */
export function useFollowedList<Scope, Page extends ListPage>(
  create: () => PagedList<Scope, Page>,
  key: string,
  scope: Scope | null,
): PagedListState<Page> & Pick<PagedList<Scope, Page>, 'refresh' | 'loadMore'> {
  const [list] = useState(create);
  const latestScope = useLatest(scope);
  const isEnabled = scope !== null;
  useEffect(
    () => (isEnabled ? list.follow(key, latestScope.current!) : undefined),
    [list, key, isEnabled, latestScope],
  );
  useStore(list.store);
  return { ...list.stateOf(isEnabled ? key : null), refresh: list.refresh, loadMore: list.loadMore };
}
