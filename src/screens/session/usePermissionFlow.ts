/*
 * Drives a round of permission requests for one group or for all of them, and keeps what a screen
 * needs to show meanwhile. Ordinary permissions are asked first and settings pages last, with the
 * phone read again after each request.
 */
import { useState } from 'react';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import type { usePermissions } from '@/hooks/usePermissions';
import type { PermissionKey } from '@/services/workerSession/permissionState';
import { ENABLE_ALL, PERMISSION_GROUPS, type PermissionGroup, SETTINGS_PAGE_KEYS } from './permissionGroups';

type PhonePermissions = Pick<
  ReturnType<typeof usePermissions>,
  'permissions' | 'checkAllPermissions' | 'requestPermission'
>;

/** Asks for several permissions, one after the other, and only one such round at a time. */
export function usePermissionFlow({ permissions, checkAllPermissions, requestPermission }: PhonePermissions) {
  const { isBusy, run: runAlone } = useOneAtATime();
  const [requestingKey, setRequestingKey] = useState<PermissionKey | null>(null);
  const [attempted, setAttempted] = useState<ReadonlySet<PermissionGroup['key']>>(new Set());

  async function askFor(keys: readonly PermissionKey[]): Promise<void> {
    // Kept in a local variable because the permissions passed in belong to one render and do not
    // change during the round. A check without a result leaves the last known state.
    let current = (await checkAllPermissions({ quiet: true })) ?? permissions;
    const request = async (key: PermissionKey) => {
      setRequestingKey(key);
      await requestPermission(key);
      current = (await checkAllPermissions({ quiet: true })) ?? current;
    };
    // The 'reliability' group lists exactAlarms first, yet batteryOptimization is asked before it.
    for (const key of keys.filter((one) => !SETTINGS_PAGE_KEYS.includes(one))) {
      if (current[key] !== 'granted') await request(key);
    }
    for (const key of keys.filter((one) => SETTINGS_PAGE_KEYS.includes(one))) {
      if (current[key] !== 'granted') await request(key);
      // Who comes back without having allowed it is not sent to the next page.
      if (current[key] !== 'granted') return;
    }
  }

  const run = (keys: readonly PermissionKey[], groups: readonly PermissionGroup[]) =>
    runAlone(async () => {
      try {
        await askFor(keys);
      } finally {
        // In finally, so a round that stopped early or threw still marks its groups as attempted.
        setAttempted((previous) => new Set([...previous, ...groups.map(({ key }) => key)]));
        setRequestingKey(null);
      }
    });

  return {
    isBusy,
    requestingKey,
    attempted,
    handleEnableAll: () => run(ENABLE_ALL, PERMISSION_GROUPS),
    handleRequestGroup: (group: PermissionGroup) => run(group.items, [group]),
  };
}
