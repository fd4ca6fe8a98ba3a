/*
 * Gives tests a session that stays current, a clock they move by hand, and a way to list, empty or
 * damage the files in the media folder. withStoppedClock registers hooks, so it is called outside
 * the single tests.
 */
import { clock } from '#platform/clock';
import { files } from '#platform/files';
import type { MobileAgentScope } from '@/database/mobileAgentV1';
import { ME, NOW } from '@/database/mobileAgentV1/testing';
import type { MobileAgentSession } from './runtime/transport';

/** Of somebody who stays signed in. */
export const sessionOf = (worker: MobileAgentScope): MobileAgentSession => ({
  ...worker,
  isCurrent: () => true,
  token: () => 'token',
});
export const SESSION = sessionOf(ME);

/** The phone's clock stands still in each test until the test moves it. */
export function withStoppedClock() {
  // An object, so that test and mock share it: setting time.now changes what the clock returns.
  const time: { now: number } = { now: NOW };
  beforeEach(() => {
    time.now = NOW;
    jest.spyOn(clock, 'now').mockImplementation(() => time.now);
  });
  afterEach(() => jest.restoreAllMocks());
  return time;
}

const vaultFolder = () => `${files.documentsDirectory()}mobile-agent-media-v1/`;

/**
 * A missing folder counts as empty.
 */
export const sealedFiles = async () => ((await files.exists(vaultFolder())) ? files.list(vaultFolder()) : []);

export async function emptyVault(): Promise<void> {
  for (const name of await sealedFiles()) await files.remove(vaultFolder() + name);
}

export async function damage(uri: string): Promise<void> {
  const bytes = await files.readBytes(uri);
  // Flips the lowest bit, as from 0x41 to 0x40, and keeps the length. Damaging a file twice
  // restores it.
  bytes[0]! ^= 1;
  await files.writeBytes(uri, bytes);
}
