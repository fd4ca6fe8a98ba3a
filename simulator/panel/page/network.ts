/*
 * Translates between the phone's network state and the four choices of the panel. What setNetwork
 * writes for a choice is read back by networkOf as that same choice.
 */
import { phone } from './links';
import type { PhoneReading } from './readings';

export const NETWORKS = {
  wifi: 'Wi-Fi',
  cellular: 'Mobile data',
  captive: 'Without internet',
  none: 'No network',
} as const;
type Network = keyof typeof NETWORKS;

export function networkOf({ isConnected, isInternetReachable, type }: PhoneReading['network']): Network {
  if (!isConnected) return 'none';
  // Only an explicit false means captive; another value falls through to the connection type.
  if (isInternetReachable === false) return 'captive';
  return type === 'cellular' ? 'cellular' : 'wifi';
}

export const setNetwork = (network: Network) =>
  phone.network.set({
    isConnected: network !== 'none',
    isInternetReachable: network === 'wifi' || network === 'cellular',
    type: network === 'captive' ? 'wifi' : network,
  });
