import { spawn } from 'node:child_process';
import { openSync } from 'node:fs';
import { join } from 'node:path';
import { ROMANIA_TIME_ZONE } from '@/utils/romaniaDay';
import { bundleForNode } from './bundle';

export interface HeadlessStart {
  /** The phone's storage. */
  folder: string;
  /** Where the phone itself listens; without it the process carries its own. */
  address?: string;
  /** What to start, from the project's root. */
  application?: string;
  /** The build settings of the installed application, where they are not those of this process. */
  settings?: Record<string, string | undefined>;
}

/**
 * Starts the application without screens in a process of its own, which can be killed at any moment
 * and started again on the same storage.
 */
export async function startHeadless({
  folder,
  address,
  application = './src/startup/headless',
  settings,
}: HeadlessStart) {
  const program = await bundleForNode(
    'headless',
    `
      import { linkToPhone } from './src/platform/node/phoneLink';
      const start = () => require(${JSON.stringify(application)});
      const address = process.env.ORVANTA_PHONE_URL;
      if (address) {
        linkToPhone(address + '?screen=no').then(start);
      } else {
        setInterval(() => undefined, 2 ** 30); // An idle application lives on until it is killed.
        start();
      }
    `,
  );
  const log = openSync(join(folder, 'application.log'), 'a');
  return spawn(process.execPath, [program], {
    env: {
      ...process.env,
      TZ: ROMANIA_TIME_ZONE,
      ...settings,
      ORVANTA_PHONE_DIR: folder,
      ORVANTA_PHONE_URL: address ?? '',
    },
    stdio: ['ignore', log, log],
  });
}
