import { readCallFailure } from './callFailure';

/** What the codes of a refusal say, whatever it is about. The first that fits counts. */
const REASONS = {
  changed: /stale|revision|snapshot|conflict|mutation_token|decided|not_cancellable/i,
  own: /own_(request|work)/,
  access: /forbidden|not_assigned|not_on_site|not_site_boss|not_your_site|cannot_approve|permission|scope/i,
  gone: /not_found|deleted|missing/i,
  invalid: /invalid|too_many|too_long|range/i,
  /** By the phone itself, which has no network. */
  unsent: /not_sent/,
};

export type RefusalReason = keyof typeof REASONS;

export const reasonOfCode = (code: string): RefusalReason | undefined =>
  (Object.keys(REASONS) as RefusalReason[]).find((reason) => REASONS[reason].test(code));

/** Some functions of the backend give no code, and say it in words. */
export function refusalReason(error: unknown): RefusalReason | undefined {
  const { code, message } = readCallFailure(error);
  return reasonOfCode(`${code ?? ''} ${message}`);
}
