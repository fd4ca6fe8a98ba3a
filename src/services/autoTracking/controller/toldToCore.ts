import { crypto } from '#platform/crypto';
import { keyValue } from '#platform/keyValue';
import { CONSENT_KEY } from '@/store/signedIn';
import { type Evaluation, officeTriggers } from './evaluation';

const TOLD_KEY = '@attendance_core_told';

/** With what he has said of being recorded, as it is stored: a process without screens would have to ask the server. */
const describe = async (evaluation: Evaluation) =>
  crypto.sha256(JSON.stringify([officeTriggers(evaluation), await keyValue.getItem(CONSENT_KEY).catch(() => null)]));

/** What the core last heard of the office, over restarts: each background run is a process of its own. */
export const toldToCore = {
  async isSame(evaluation: Evaluation): Promise<boolean> {
    return (await describe(evaluation)) === (await keyValue.getItem(TOLD_KEY).catch(() => null));
  },
  async note(evaluation: Evaluation): Promise<void> {
    const text = await describe(evaluation);
    await keyValue.update(TOLD_KEY, () => text).catch(() => undefined);
  },
};
