import { type NetworkState, network } from '#platform/network';

/** What the phone does not know counts as online: whoever asks this would rather try than wait. */
export function saysOffline({ isConnected, isInternetReachable }: NetworkState): boolean {
  return isConnected === false || isInternetReachable === false;
}

/** Only a phone that knows that the internet answers. */
export function isInternetReached({ isConnected, isInternetReachable }: NetworkState): boolean {
  return isConnected === true && isInternetReachable === true;
}

/** False only when the phone says so. Never rejects. */
export async function phoneIsOnline(): Promise<boolean> {
  try {
    return !saysOffline(await network.fetch());
  } catch {
    return true;
  }
}
