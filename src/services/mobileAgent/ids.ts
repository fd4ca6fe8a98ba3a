/*
 * Builds ids from a kind, the time in base 36 and ten random digits, so ids of the same
 * millisecond still differ.
 */
import { crypto } from '#platform/crypto';
import { phoneTime } from '@/utils/time';

/** Ten digits of base 36. */
export const randomDigits = () =>
  Array.from({ length: 10 }, () => Math.floor(crypto.random() * 36).toString(36)).join('');

export const timedId = (kind: string, time = phoneTime.now()) => `${kind}:${time.toString(36)}:${randomDigits()}`;

export const createWorkerReplyClientMessageId = (time?: number) => timedId('worker_reply', time);
