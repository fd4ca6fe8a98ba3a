import { crypto } from '#platform/crypto';
import { Listeners } from '@/utils/listeners';
import { phoneTime } from '@/utils/time';

/** The first screens that the entry route can choose, and the routes that are then open. */
const TARGETS = {
  '/(tabs)': { kind: 'tabs', trail: ['__root', '(tabs)'] },
  '/(auth)/login': { kind: 'auth_login', trail: ['__root', '(auth)', 'login'] },
  '/permissions-setup': { kind: 'permissions_setup', trail: ['__root', 'permissions-setup'] },
  '/tracking-consent': { kind: 'tracking_consent', trail: ['__root', 'tracking-consent'] },
  '/magic-link': { kind: 'magic_link', trail: ['__root', 'magic-link'] },
} as const;

export type StartupTarget = keyof typeof TARGETS;
export type StartupTargetKind = (typeof TARGETS)[StartupTarget]['kind'];

/** The entry route sent the worker to a first screen, which has not shown yet. */
export interface StartupHandoff {
  id: string;
  targetRoute: StartupTarget;
  targetKind: StartupTargetKind;
  startedAt: number;
  /** Why this screen was chosen. */
  details: Record<string, unknown>;
}

let pending: StartupHandoff | null = null;
const listeners = new Listeners<[pending: StartupHandoff | null]>();

function change(next: StartupHandoff | null): void {
  pending = next;
  listeners.tell(next);
}

/** Takes the place of a hand-off that is still pending. */
export function beginStartupHandoff(handoff: {
  targetRoute: StartupTarget;
  details?: Record<string, unknown>;
}): StartupHandoff {
  const { targetRoute, details } = handoff;
  if (!Object.hasOwn(TARGETS, targetRoute)) throw new Error(`Unsupported startup handoff target: ${targetRoute}`);
  const startedAt = phoneTime.now();
  const begun: StartupHandoff = {
    id: `${startedAt}-${crypto.random().toString(36).slice(2, 8)}`,
    targetRoute,
    targetKind: TARGETS[targetRoute].kind,
    startedAt,
    details: { ...details },
  };
  change(begun);
  return begun;
}

export function clearStartupHandoff(): void {
  change(null);
}

export function getPendingStartupHandoff(): StartupHandoff | null {
  return pending;
}

export const subscribeStartupHandoff = listeners.add;

/** Whether the open routes, from the outermost inwards, are those of the target. Any tab will do. */
export function doesRouteTrailSatisfyStartupHandoff(
  trail: readonly string[],
  { targetKind }: Pick<StartupHandoff, 'targetKind'>,
): boolean {
  const target = Object.values(TARGETS).find(({ kind }) => kind === targetKind);
  if (!target) return false;
  const reached = targetKind === 'tabs' ? trail.slice(0, 2) : trail;
  return reached.join('>') === target.trail.join('>');
}
