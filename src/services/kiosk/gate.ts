import { links } from '#platform/links';
import { secureStore } from '#platform/secureStore';
import { redactSecretsInString } from '@/config/redaction';
import { copy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { isKioskOpen, noteKioskLeft } from '@/store/openKiosk';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { getNotifications } from '@/utils/notifications';
import { parseLink, routeOfLink } from '@/utils/parseLink';

// Anybody can hold a tag, a code or a notice to a kiosk. What is not the kiosk's own waits here for its manager.

/** A link may be somebody's way into his account. */
const WAITING = 'kiosk_waiting_links';
const MOST_WAITING = 5;
/** They lead to where the kiosk is. */
const KIOSKS_OWN: readonly (string | null)[] = ['/', '/kiosk'];

const inTurn = createChain();

async function readWaiting(): Promise<string[]> {
  const text = await secureStore.getItem(WAITING);
  return attempt<string[]>(() => JSON.parse(text ?? '[]')) ?? [];
}

/** Whether an address from outside may open anything now. Whoever follows one asks here first. */
export async function mayOpen(url: string): Promise<boolean> {
  if (!(await isKioskOpen())) return true;
  if (!KIOSKS_OWN.includes(routeOfLink(parseLink(url)))) {
    await inTurn(async () => {
      const others = (await readWaiting()).filter((other) => other !== url);
      await secureStore.setItem(WAITING, JSON.stringify([...others, url].slice(-MOST_WAITING)));
    }).catch(() => undefined);
  }
  return false;
}

/** Nothing of it is left for the next manager. */
export async function endKiosk(): Promise<void> {
  await Promise.allSettled([noteKioskLeft(), secureStore.deleteItem(WAITING)]);
}

/** The way out stands out. */
async function isWanted(title: string, message: string, buttons: readonly [string, string]): Promise<boolean> {
  return (await alertService.show({ title, message, buttons, destructive: true })) === 1;
}

/** Nobody can leave here while the kiosk is closed. */
async function isToBeClosed(present: readonly string[]): Promise<boolean> {
  if (present.length === 0) return true;
  const count = copy('{{count}} prezenți', { count: present.length });
  const message = `${count}: ${present.join(', ')}.\n\n${copy('Cât timp chioșcul e închis, nimeni nu se poate ponta aici la plecare.')}`;
  return isWanted(copy('Închizi chioșcul?'), message, [copy('Rămâne deschis'), copy('Închide chioșcul')]);
}

/**
 * Gives the phone back to its manager, who has shown who she is. What came meanwhile opens only where she says so: whoever
 * opened it may have meant no good. Until she has answered the phone is still a kiosk, should the process die.
 */
export async function leaveKiosk(showAccount: () => void, present: readonly string[]): Promise<void> {
  if (!(await isToBeClosed(present))) return;
  const opening = [copy('Nu deschide'), copy('Deschide')] as const;
  const waiting = await inTurn(readWaiting).catch(() => []);
  const wanted: string[] = [];
  for (const url of waiting) {
    const link = redactSecretsInString(url).split('?')[0];
    const question = copy('Cineva l-a deschis cât timp telefonul era folosit la chioșc: {{link}}', { link });
    if (await isWanted(copy('Deschizi linkul?'), question, opening)) wanted.push(url);
  }
  const notifications = getNotifications();
  const tap = await notifications?.launchTap().catch(() => null);
  const { title = '' } = tap?.notification.content ?? {};
  const question = copy('Cineva a atins-o cât timp telefonul era folosit la chioșc: {{title}}', { title });
  // A wanted one stays with the phone, which tells of it as soon as the kiosk is left.
  if (tap && !(await isWanted(copy('Deschizi notificarea?'), question, opening)))
    await notifications?.forgetLaunchTap();

  const isOver = endKiosk();
  showAccount();
  await isOver;
  // By the phone, as if they came now: some are more than a screen.
  for (const url of wanted) await links.open(url).catch(() => undefined);
}
