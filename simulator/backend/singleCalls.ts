import type { JSONValue } from 'convex/values';
import type { Calls, Outcome } from './calls';
import type { Faults } from './faults';
import type { HttpAnswer } from './http/action';
import type { Journal } from './journal';

const KINDS = { 'POST /api/query': 'query', 'POST /api/mutation': 'mutation', 'POST /api/action': 'action' } as const;
/** By this the client library tells a function that failed from a server that did. */
const FUNCTION_FAILED = 560;

/** Calls that the client library sends as one request each, beside its live connection. */
export class SingleCalls {
  constructor(
    private readonly calls: Calls,
    private readonly faults: Faults,
    private readonly journal: Journal,
  ) {}

  serves(request: string): request is keyof typeof KINDS {
    return Object.hasOwn(KINDS, request);
  }

  /** They meet the same faults as over the live connection: a lost one leaves its caller in silence. */
  async serve(
    request: keyof typeof KINDS,
    { path, args }: Record<string, unknown>,
    send: (answer: HttpAnswer) => void,
  ): Promise<void> {
    const kind = KINDS[request];
    if (typeof path !== 'string' || !Array.isArray(args)) {
      return send({ status: 400, body: { code: 'BadJsonBody', message: 'A call names its path and its args' } });
    }
    const given: JSONValue = args[0] ?? {};
    const { fault, answer } = this.faults.meet(path, given);
    if (fault?.do === 'drop' && fault.lost === 'request') {
      this.journal.note(kind, path, given, 'fault: request lost');
      return;
    }
    const outcome = await this.run(kind, path, given, fault);
    answer(() => send(answerOf(outcome)));
  }

  private run(kind: 'query' | 'mutation' | 'action', ...[name, args, fault]: Parameters<Calls['action']>) {
    if (kind === 'action') return this.calls.action(name, args, fault);
    if (kind === 'mutation') return this.calls.mutation(name, args, null, fault);
    return this.calls.query(this.journal.note('query', name, args), args, null, fault).outcome;
  }
}

const answerOf = (outcome: Outcome): HttpAnswer =>
  outcome.success
    ? { body: { status: 'success', value: outcome.value, logLines: [] } }
    : {
        status: FUNCTION_FAILED,
        body: { status: 'error', errorMessage: outcome.message, errorData: outcome.data, logLines: [] },
      };
