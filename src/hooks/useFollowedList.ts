import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ListPage, PagedList, PagedListState } from '@/services/foundation/pagedList';

/** Keeps a list up to date while the component is shown and has a scope for it. */
export function useFollowedList<Scope, Page extends ListPage>(
  create: () => PagedList<Scope, Page>,
  scope: Scope | null,
): PagedListState<Page> & Pick<PagedList<Scope, Page>, 'refresh' | 'loadMore'> {
  const [list] = useState(create);
  const key = scope && JSON.stringify(scope);
  useEffect(() => (key ? list.follow(key, JSON.parse(key)) : undefined), [list, key]);
  useStore(list.store);
  return { ...list.stateOf(key), refresh: list.refresh, loadMore: list.loadMore };
}
