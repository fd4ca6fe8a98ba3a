import { createStore } from 'zustand/vanilla';
import { errorText } from '@/utils/errorText';

export interface ListPage {
  rows: object[];
  /** Null behind the last page. */
  nextCursor: unknown;
}

export interface PagedListState<P extends ListPage> {
  /** Whose list it is, and of which time. */
  key: string | null;
  /** All rows so far; everything else as the newest page says it. */
  page: P;
  loaded: boolean;
  loading: boolean;
  error: string | null;
}

export interface PagedListOptions<Scope, P extends ListPage> {
  empty: P;
  /** Without a cursor, the first page. */
  read(scope: Scope, cursor: NonNullable<P['nextCursor']> | null): Promise<P>;
  idOf(row: P['rows'][number]): string;
  /** Shown for a failure without a text of its own. */
  unavailable: string;
  /** Asks for a new reading whenever there may be something new. Answers its stop. */
  watch(reload: () => void): () => void;
}

/**
 * A list that a screen reads page by page. Only the newest load of the list that is shown may change what is shown: an
 * answer for an earlier worker or an earlier question comes to nothing.
 */
export class PagedList<Scope, P extends ListPage> {
  readonly store;
  private shown: { key: string; scope: Scope } | null = null;
  private newestLoad = 0;

  constructor(private readonly options: PagedListOptions<Scope, P>) {
    this.store = createStore<PagedListState<P>>(() => this.emptyState(null));
  }

  /**
   * Reads the first page, and again whenever there may be something new. Answers the end, after which nothing that is
   * under way counts.
   */
  follow(key: string, scope: Scope): () => void {
    const shown = { key, scope };
    this.shown = shown;
    void this.refresh();
    const stopWatching = this.options.watch(() => void this.refresh());
    return () => {
      stopWatching();
      if (this.shown === shown) this.shown = null;
    };
  }

  /** What is known under a key: nothing, while the list is another one. */
  stateOf(key: string | null): PagedListState<P> {
    const state = this.store.getState();
    return state.key === key ? state : this.emptyState(key);
  }

  /** Further pages are read anew, too. Never rejects. */
  readonly refresh = (): Promise<void> => this.load(null);

  readonly loadMore = async (): Promise<void> => {
    const cursor = this.shown && this.stateOf(this.shown.key).page.nextCursor;
    if (cursor) await this.load(cursor);
  };

  private emptyState(key: string | null): PagedListState<P> {
    return { key, page: this.options.empty, loaded: false, loading: false, error: null };
  }

  private async load(cursor: NonNullable<P['nextCursor']> | null): Promise<void> {
    const { shown, options } = this;
    if (!shown) return;
    this.newestLoad += 1;
    const load = this.newestLoad;
    const change = (next: Partial<PagedListState<P>>) => {
      if (this.shown !== shown || this.newestLoad !== load) return;
      this.store.setState({ ...this.stateOf(shown.key), ...next }, true);
    };
    change({ loading: true, error: null });
    try {
      const page = await options.read(shown.scope, cursor);
      const earlier = cursor ? this.stateOf(shown.key).page.rows : [];
      const rows = new Map([...earlier, ...page.rows].map((row) => [options.idOf(row), row]));
      change({ page: { ...page, rows: [...rows.values()] }, loaded: true, loading: false });
    } catch (error) {
      change({ loading: false, error: errorText(error) || options.unavailable });
    }
  }
}
