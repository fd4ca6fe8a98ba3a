/*
 * Recognises automation links and builds the route of the status screen, with blank values
 * counting as absent.
 */
import { type ParsedLink, parseLink } from '@/utils/parseLink';
import { trimmedOrNull } from '@/utils/plainData';

export type AutomationAction = 'run' | 'reset' | 'status';

const ACTIONS: readonly (string | undefined)[] = ['run', 'reset', 'status'] satisfies AutomationAction[];

const isAction = (segment: string | undefined): segment is AutomationAction => ACTIONS.includes(segment);

export function parseAutomationPath(url: string): { action: AutomationAction | null; link: ParsedLink } {
  const link = parseLink(url);
  const [first, second] = (trimmedOrNull(link.path) ?? '').split('/').filter(Boolean);
  const named = [
    ...(trimmedOrNull(link.hostname) === 'automation' ? [first] : []),
    ...(first === 'automation' ? [second] : []),
  ];
  return { action: named.find(isAction) ?? null, link };
}

export function isAutomationDeepLink(url: string): boolean {
  return parseAutomationPath(url).action !== null;
}

export function buildAutomationStatusRoute(runId?: unknown): string {
  const id = trimmedOrNull(runId);
  return id ? `/automation-status?runId=${encodeURIComponent(id)}` : '/automation-status';
}
