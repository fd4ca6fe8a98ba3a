import { useEffect, useState } from 'react';
import { offlineDb } from '@/database/asyncStorageDb';

/** The phone's older store could not be loaded, and takes no writes. */
export function useReadOnlyMode(): boolean {
  const [isReadOnly, setReadOnly] = useState(false);
  useEffect(() => offlineDb.subscribeReadOnlyMode(setReadOnly), []);
  return isReadOnly;
}
