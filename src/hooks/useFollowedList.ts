import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ListPage, PagedList } from '@/services/foundation/pagedList';
import { type ReadState, readStateOf } from '@/services/foundation/readState';

interface FollowedList<Scope, Page extends ListPage> extends Pick<PagedList<Scope, Page>, 'refresh' | 'loadMore'> {
  page: Page;
  /** What was read stays on the page after an "error", but may have changed since. */
  state: ReadState;
  isReading: boolean;
}

/** Keeps a list up to date while the component is shown and has a scope for it. */
export function useFollowedList<Scope, Page extends ListPage>(
  create: () => PagedList<Scope, Page>,
  scope: Scope | null,
): FollowedList<Scope, Page> {
  const [list] = useState(create);
  const key = scope && JSON.stringify(scope);
  useEffect(() => (key ? list.follow(key, JSON.parse(key)) : undefined), [list, key]);
  useStore(list.store);
  const { page, loaded, loading: isReading, error } = list.stateOf(key);
  const state = readStateOf({ answer: loaded && !error ? page : undefined, error: error ?? undefined });
  return { page, state, isReading, refresh: list.refresh, loadMore: list.loadMore };
}
