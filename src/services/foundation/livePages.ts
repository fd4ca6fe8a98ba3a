import { type CallFailure, readCallFailure } from './callFailure';
import { type BackendArguments, type BackendWatch, convex } from './convex';
import { followSilence } from './silence';

export interface PageFailure extends CallFailure {
  /** As the client threw it. */
  cause: unknown;
}

export interface LivePagesState<Row> {
  rows: Row[];
  /** Nothing has arrived yet. */
  isLoading: boolean;
  isLoadingMore: boolean;
  hasMore: boolean;
  /** A page was refused: `rows` holds those before it, and the list is neither complete nor empty. */
  error: PageFailure | null;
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
  /** Nobody has answered for the first page; it is followed all the same. */
  private silence: Error | null = null;

  constructor(
    private readonly name: string,
    private readonly args: BackendArguments,
    private readonly listener: (state: LivePagesState<Row>) => void,
  ) {}

  /** Asks for further rows. Does nothing while some are under way, and behind the last or a refused page. */
  readonly loadMore = (count: number): void => {
    const { answers, error } = this.read();
    const last = this.pages.length > 0 ? answers.at(-1) : null;
    if (error || last === undefined || last?.isDone) return;
    const paginationOpts = { numItems: count, cursor: last?.continueCursor ?? null };
    const page = convex.watchQuery<ServerPage<Row>>(this.name, { ...this.args, paginationOpts });
    this.pages.push(page);
    const stopWaiting = followSilence((failure) => this.endWait(page, failure));
    const stop = page.onUpdate(() => {
      stopWaiting();
      this.tell();
    });
    this.stops.push(() => {
      stopWaiting();
      stop();
    });
    this.tell();
  };

  stop(): void {
    for (const stop of this.stops) stop();
  }

  /** A further page can be asked for again, and takes no rows along. */
  private endWait(page: BackendWatch<ServerPage<Row>>, failure: Error): void {
    if (page === this.pages[0]) this.silence = failure;
    else {
      this.pages.pop();
      this.stops.pop()!();
    }
    this.tell();
  }

  /** The pages up to the first that was refused. */
  private read(): { answers: (ServerPage<Row> | undefined)[]; error: PageFailure | null } {
    const answers = [];
    try {
      for (const page of this.pages) answers.push(page.localQueryResult());
      if (this.silence && answers[0] === undefined) throw this.silence;
      return { answers, error: null };
    } catch (cause) {
      return { answers, error: { ...readCallFailure(cause), cause } };
    }
  }

  private readonly tell = (): void => {
    const { answers, error } = this.read();
    const last = answers.at(-1);
    this.listener({
      rows: answers.flatMap((answer) => answer?.page ?? []),
      isLoading: !error && answers[0] === undefined,
      isLoadingMore: !error && answers.length > 1 && last === undefined,
      hasMore: !error && last !== undefined && !last.isDone,
      error,
    });
  };
}
