import { attempt } from '@/utils/attempt';
import { type BackendArguments, type BackendWatch, convex } from './convex';

export interface LivePagesState<Row> {
  rows: Row[];
  /** Nothing has arrived yet. */
  isLoading: boolean;
  isLoadingMore: boolean;
  hasMore: boolean;
}

interface ServerPage<Row> {
  page: Row[];
  isDone: boolean;
  continueCursor: string;
}

/**
 * Follows a list that the backend answers page by page. Each page is watched by itself: the backend keeps its end where
 * it was, so that the next page always joins on. (The client's own paging ends the connection when a page is refused.)
 */
export class LivePages<Row> {
  private readonly pages: BackendWatch<ServerPage<Row>>[] = [];
  private readonly stops: (() => void)[] = [];

  constructor(
    private readonly name: string,
    private readonly args: BackendArguments,
    private readonly listener: (state: LivePagesState<Row>) => void,
  ) {}

  /** Asks for further rows. Does nothing while some are under way, and behind the last one. */
  readonly loadMore = (count: number): void => {
    const last = this.pages.length > 0 ? this.answers().at(-1) : null;
    if (last === undefined || last?.isDone) return;
    const paginationOpts = { numItems: count, cursor: last?.continueCursor ?? null };
    const page = convex.watchQuery<ServerPage<Row>>(this.name, { ...this.args, paginationOpts });
    this.pages.push(page);
    this.stops.push(page.onUpdate(this.tell));
    this.tell();
  };

  stop(): void {
    for (const stop of this.stops) stop();
  }

  /** A page that was refused is the last one. */
  private answers(): (ServerPage<Row> | undefined)[] {
    const refused = { page: [], isDone: true, continueCursor: '' };
    return this.pages.map((page) => {
      const answer = attempt(() => ({ page: page.localQueryResult() }));
      return answer ? answer.page : refused;
    });
  }

  private readonly tell = (): void => {
    const answers = this.answers();
    const last = answers.at(-1);
    this.listener({
      rows: answers.flatMap((answer) => answer?.page ?? []),
      isLoading: answers[0] === undefined,
      isLoadingMore: answers.length > 1 && last === undefined,
      hasMore: last !== undefined && !last.isDone,
    });
  };
}
