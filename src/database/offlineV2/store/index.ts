import { createStoreContext, type StoreContext, type StorePartners } from './context';

type Operation<Args extends unknown[], Answer> = (context: StoreContext, ...args: Args) => Answer;

/**
 * The one object through which the application reads and writes the attendance ledger. Each line names an operation;
 * the module it comes from holds its family.
 */
export class OfflineV2Store {
  private readonly context: StoreContext;

  constructor(partners: StorePartners) {
    this.context = createStoreContext(partners);
  }

  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    return (...args) => operation(this.context, ...args);
  }
}
