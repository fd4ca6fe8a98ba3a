import { type NetworkState, network } from '#platform/network';

/** What the phone does not know counts as online: whoever asks this would rather try than wait. */
export function saysOffline({ isConnected, isInternetReachable }: NetworkState): boolean {
  return isConnected === false || isInternetReachable === false;
}

/** Tells when there is a network, and of each change while there is. Answers its stop. */
export const whenOnline = (listener: () => unknown): (() => void) =>
  network.subscribe((state) => void (!saysOffline(state) && listener()));

/** False only when the phone says so. Never rejects. */
export async function phoneIsOnline(): Promise<boolean> {
  try {
    return !saysOffline(await network.fetch());
  } catch {
    return true;
  }
}
