/*
 * Receives links, sorts them into automation, QA, sign-in and ordinary ones, and makes sure a
 * sign-in link reaches its screen. One effect listens for links, the other keeps the latest view
 * of the router; both work on the same pending link. A sign-in link first waits for the router,
 * and only when the wait is over does this open the screen itself. The wait starts once there are
 * screens and a navigation key.
 */
import { links } from '#platform/links';
import { redactSecretsInString } from '@/config/redaction';
import { logStartupError, logStartupStage } from '@/services/foundation/startupCrashLogger';
import { mayOpen } from '@/services/kiosk/gate';
import { isAutomationDeepLink } from '@/services/qa/automation/links';
import { resolveAuthDeepLink } from '@/utils/authDeepLink';
import { parseLink, routeOfLink } from '@/utils/parseLink';
import { type TimerHandle, timers } from '@/utils/time';
import applicationConfig from '../../../app.json';
import { takeEarlyLinks } from '../earlyLinks';
import { type ReceivedLink, recordLink, targetOf, withoutSecrets } from './linkJournal';
import { followQaLink, isQaLink, noteAutomationLink, type QaLinks } from './qaLinks';
import type { ShellView, StartupEffect } from './runner';

type LinkSource = ReceivedLink['source'];

const MAGIC_LINK_ROUTE = '/magic-link';
/**
 * How long the router has to show the screen by itself, counted from when screens can be opened.
 */
const FALLBACK_DELAY_MS: Readonly<Record<LinkSource, number>> = { initial: 325, event: 175 };

interface PendingLink {
  token: string;
  source: LinkSource;
  /** The router has shown the magic-link screen since the link came. */
  isRouted: boolean;
  /** The router may show the older link that started the application, and know nothing of this one. */
  isOvertaken: boolean;
}

/** The schemes of links that open the application. */
export function getConfiguredLinkingSchemes(scheme: unknown = applicationConfig.expo.scheme): string[] {
  const schemes = Array.isArray(scheme) ? scheme : [scheme];
  // Names are trimmed, and blank or non-string ones drop out: [' app ', '', 5] gives ['app'].
  return schemes.flatMap((name) => (typeof name === 'string' && name.trim()) || []);
}

/**
 * The router itself opens the route of a link. This sees to it that a sign-in link ends on the magic-link screen also
 * when the router did not get there, and that no token is used twice.
 */
export class DeepLinkIntake {
  private view: ShellView | null = null;
  /**
   * At most one link waits; a newer one replaces it.
   */
  private pending: PendingLink | null = null;
  private timer: TimerHandle | null = null;
  /**
   * Remembers only the last settled token, whether the router or this class opened it.
   */
  private lastRoutedToken: string | null = null;

  constructor(
    private readonly openMagicLink: (token: string) => void,
    private readonly qaLinks: QaLinks,
  ) {}

  readonly followRoute: StartupEffect = {
    name: 'latest_route',
    watches: ({ pathname, hasScreens, navigation }) => [pathname, hasScreens, navigation?.key],
    start: (view) => {
      // Must be read before the view is replaced, or the change from no screens to screens would
      // go unseen.
      const couldOpen = this.canOpenScreens;
      this.view = view;
      // The mark stays when the router moves on, so a quick sign-in that leaves the screen before
      // the wait ends still counts as routed.
      if (this.pending && view.pathname === MAGIC_LINK_ROUTE) this.pending.isRouted = true;
      // A link that came before the screens begins its wait here. Later route changes do not
      // restart it.
      if (!couldOpen && this.canOpenScreens) this.awaitRouter();
      return undefined;
    },
  };

  readonly intake: StartupEffect = {
    name: 'deep_links',
    start: () => {
      // This ends the early subscription; the new one below is made in the same synchronous run,
      // so no link falls between the two.
      const early = takeEarlyLinks();
      const launch = links.initialUrl().then(
        (url) => {
          const link = parseLink(url ?? '');
          logStartupStage('startup_initial_url_resolved', {
            initialUrl: redactSecretsInString(url),
            configuredSchemes: getConfiguredLinkingSchemes().join(',') || null,
            selectedScheme: link.scheme,
            selectedRoute: redactSecretsInString(routeOfLink(link)),
          });
          if (url) void this.handle(url, 'initial');
          return url;
        },
        (error) => {
          console.error('[DeepLink] Failed to read initial URL:', error);
          logStartupError('deep_link_initial_url_failed', error);
          // With null in place of the error, the early links below are still handled.
          return null;
        },
      );
      // They are newer than the link that started the application, and the last one counts.
      void launch.then((initialUrl) => {
        // An early link equal to the initial URL is the same tap and is skipped. Any other is
        // marked as overtaken if there was an initial URL, since the router may be showing that
        // older one.
        for (const url of early) if (url !== initialUrl) void this.handle(url, 'event', initialUrl !== null);
      });
      const stopListening = links.subscribe((url) => void this.handle(url, 'event'));
      return () => {
        stopListening();
        timers.clearTimeout(this.timer);
      };
    },
  };

  private get canOpenScreens(): boolean {
    // Both are needed: screens without a navigation key do not count.
    return Boolean(this.view?.hasScreens && this.view.navigation?.key);
  }

  private async handle(url: string, source: LinkSource, isOvertaken = false): Promise<void> {
    logStartupStage(source === 'initial' ? 'deep_link_initial_url_received' : 'deep_link_event_received', {
      hasNavigationState: Boolean(this.view?.navigation?.key),
    });
    // A link that may not open anything ends here, before it is written to the journal.
    if (!(await mayOpen(url))) return;
    const link: ReceivedLink = { url, source, route: this.shownPath };
    try {
      // The order matters: automation and QA links return early, so they are never searched for a
      // sign-in token.
      if (isAutomationDeepLink(url)) {
        noteAutomationLink(link, this.view?.session);
        return;
      }
      if (isQaLink(url)) {
        await followQaLink(link, this.qaLinks);
        return;
      }
      const { path, hostname, query } = parseLink(url);
      const { kind, token } = resolveAuthDeepLink({ path, hostname, queryToken: query.token });
      // Secrets are taken out first, because the target goes into the journal.
      const target = targetOf(withoutSecrets(url));
      if (token) {
        recordLink(link, 'auth', { matchedRoute: target });
        this.expectMagicLink(token, source, isOvertaken);
      } else {
        recordLink(link, 'ordinary', { unmatchedRoute: target });
        if (kind) logStartupStage('deep_link_magic_link_ignored_empty_token', { source, pathname: this.shownPath });
      }
    } catch (error) {
      console.error('[DeepLink] Error:', error);
      logStartupError('deep_link_event_failed', error);
    }
  }

  private expectMagicLink(token: string, source: LinkSource, isOvertaken: boolean): void {
    const pathname = this.shownPath;
    // Compared with settled tokens only. The same token arriving while it still waits simply
    // replaces the pending link.
    if (token === this.lastRoutedToken) {
      logStartupStage('deep_link_magic_link_duplicate_token_ignored', { source, pathname });
      return;
    }
    // The router knows the first link before this does.
    const isRouted = source === 'initial' && this.view?.pathname === MAGIC_LINK_ROUTE;
    this.pending = { token, source, isRouted, isOvertaken };
    const fallbackDelayMs = FALLBACK_DELAY_MS[source];
    logStartupStage('deep_link_magic_link_deferred_to_router', { source, fallbackDelayMs, pathname });
    // Without screens no timer starts; followRoute starts it when they appear.
    if (this.canOpenScreens) this.awaitRouter();
  }

  /** A screen opened before there are any would wait, and use the token a second time after the router's own. */
  private awaitRouter(): void {
    // Restarts the wait for the newest link: one at 0 ms and another at 100 ms are settled
    // together at 275 ms, with the second token.
    timers.clearTimeout(this.timer);
    if (this.pending) this.timer = timers.setTimeout(() => this.settle(), FALLBACK_DELAY_MS[this.pending.source]);
  }

  private settle(): void {
    const link = this.pending;
    // If the screens have gone meanwhile, the link stays pending and waits anew when they return.
    if (!link || !this.canOpenScreens) return;
    const { token, source } = link;
    this.pending = null;
    // Set before either way out, so a token that the router used also counts as used.
    this.lastRoutedToken = token;
    // For an overtaken link the magic-link screen proves nothing, as it may show the older token,
    // so the screen is opened again with this one.
    if (!link.isOvertaken && (link.isRouted || this.view?.pathname === MAGIC_LINK_ROUTE)) {
      logStartupStage('deep_link_magic_link_fallback_already_routed', { source });
      return;
    }
    logStartupStage('deep_link_magic_link_fallback_route', {
      source,
      pathname: this.shownPath,
      delayMs: FALLBACK_DELAY_MS[source],
      navReady: true,
    });
    try {
      this.openMagicLink(token);
    } catch (error) {
      // The token did not get through, so the same link may be tried again.
      this.lastRoutedToken = null;
      logStartupError('deep_link_magic_link_fallback_route_failed', error);
    }
  }

  /**
   * A path can itself carry a token, as /invite/secret-token does, so the path is redacted before
   * it reaches a log.
   */
  private get shownPath(): string | null {
    return redactSecretsInString(this.view?.pathname ?? null);
  }
}
