import { mayOpen } from '@/services/kiosk/gate';

/** The router asks this before it follows an address, however that came to the phone. */
export async function redirectSystemPath({ path, initial }: { path: string; initial: boolean }): Promise<string> {
  if (await mayOpen(path)) return path;
  // It begins with the entry route, and hears nothing of what comes later.
  return initial ? '/' : '';
}
