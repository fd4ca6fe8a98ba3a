import { isSameOwner } from '@/store/authStore';
import { type CapturedSession, isSameSignIn } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { PartnerRegistry } from '@/utils/partners';
import { officeTime } from '@/utils/time';
import { MIN_CORRECTION_MS } from '@/utils/time/captureSkew';
import type { MobileSessionBootstrap } from './mobileSessionBootstrap';

/** Keeps what is new in an answer, or acts on it. False, or a failure: it has to be told again. */
type Follow = (answer: MobileSessionBootstrap, session: CapturedSession) => Promise<unknown>;

/** Who follows the office's answer, and what of it they read. In this order: each may go by what those before it keep. */
const FOLLOWERS = {
  configuration: ['config'],
  manualScope: ['status', 'session', 'projects'],
  projects: ['projects'],
  core: ['config', 'projects', 'schedule'],
  schedule: ['config', 'consent', 'schedule'],
  home: ['dashboardStats', 'todayEntry', 'recentEntries', 'payroll', 'schedule'],
} as const satisfies Record<string, readonly string[]>;

type Follower = keyof typeof FOLLOWERS;

const ALL = Object.keys(FOLLOWERS) as Follower[];
/** An answer that tells nothing of a worker leaves him no site at which nothing proves his arrival. */
const WITHOUT_SECTIONS: Follower[] = ['manualScope'];

export const {
  register: registerOfficeFollowers,
  replace: replaceOfficeFollowers,
  find: findFollower,
} = new PartnerRegistry<Record<Follower, Follow>>();

interface Taken {
  session: CapturedSession;
  answer: MobileSessionBootstrap;
  /** Whoever has to be told again. */
  failed: Promise<Follower[]>;
}

const inTurn = createChain();
let latest: Taken | null = null;

/** No answer is newer than the office's present time: a server whose clock was ahead would shut out all later ones. */
export function isAnswerBefore(generatedAt: number, other: number): boolean {
  return generatedAt < other && other < officeTime.now() + MIN_CORRECTION_MS;
}

/** For whoever has forgotten what he was told: he hears it with the next answer, though nothing in it is new. */
export function tellAgain(follower: Follower): void {
  if (latest) latest = { ...latest, failed: latest.failed.then((owing) => [...owing, follower]) };
}

/**
 * The one door for what the office says of a worker, whoever asked for it: a screen, a synchronisation or the phone's
 * background work. Answers who could not follow. An answer that comes after a newer one changes nothing.
 */
export function takeOfficeAnswer(answer: MobileSessionBootstrap, session: CapturedSession): Promise<Follower[]> {
  if (answer.session && !isSameOwner(answer.session, session)) return Promise.resolve([]);
  const before = latest && isSameSignIn(latest.session, session) ? latest : null;
  const { generatedAt = Number.POSITIVE_INFINITY } = answer;
  if (before && isAnswerBefore(generatedAt, before.answer.generatedAt ?? 0)) return before.failed;
  // The same once more is for those who could not follow it.
  const isRepeated = generatedAt === before?.answer.generatedAt;
  const failed = inTurn(async () => {
    const owing = (await before?.failed) ?? [];
    const failing: Follower[] = [];
    for (const name of answer.status === 'ok' ? ALL : WITHOUT_SECTIONS) {
      const isNews = !isRepeated && FOLLOWERS[name].some((section) => answer[section] !== before?.answer[section]);
      if (!session.isCurrent() || !(isNews || owing.includes(name))) continue;
      const hasFollowed = await findFollower(name)?.(answer, session).catch(() => false);
      if (hasFollowed === false) failing.push(name);
    }
    return failing;
  });
  latest = { session, answer: isRepeated ? before.answer : answer, failed };
  return failed;
}
