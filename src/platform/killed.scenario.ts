/*
 * Holds the work that a test has done by processes it kills: on a database, on one long text and
 * on a long list. The database work marks the points where it can be killed, while the writers of
 * texts and lists take the number of writes after which they die. The readers run in a later
 * process and tell what is left.
 */
import { phone } from '@simulator/testing/phone';
import { mark } from '@simulator/testing/scenario';
import { keyValue } from '#platform/keyValue';
import { sqlite } from '#platform/sqlite';

const KEY = 'ab'.repeat(32);

async function open() {
  const database = await sqlite.open('wages.db');
  await database.applyKey(KEY);
  await database.exec('PRAGMA journal_mode = WAL; CREATE TABLE IF NOT EXISTS hours (day TEXT, minutes INTEGER)');
  return database;
}

/**
 * Both halves of 240 minutes are in one transaction, so a day counts 480 or nothing.
 */
export async function recordDay(day: string) {
  const database = await open();
  await database.exec('BEGIN IMMEDIATE');
  await database.run('INSERT INTO hours VALUES (?, ?)', [day, 240]);
  await mark('half a day');
  await database.run('INSERT INTO hours VALUES (?, ?)', [day, 240]);
  await database.exec('COMMIT');
  await mark('whole day');
}

export async function readMinutes() {
  const database = await open();
  const sound = await database.first<{ integrity_check: string }>('PRAGMA integrity_check');
  // Without rows the sum is null, not 0.
  const total = await database.first<{ minutes: number | null }>('SELECT sum(minutes) AS minutes FROM hours');
  return { integrity: sound?.integrity_check, minutes: total?.minutes };
}

/** More than Android reads back of one entry. */
export async function writeLongText(sign: string, diesAfterWrites?: number) {
  if (diesAfterWrites !== undefined) {
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', after: diesAfterWrites, effect: 'die' }]);
  }
  // At 600,000 characters an entry this makes four parts, the last of 200,001, and a fifth entry
  // that names them.
  await keyValue.setItem('long', sign.repeat(2_000_001));
}

export async function readLongText() {
  const text = await keyValue.getItem('long');
  return text && [text[0], text.length];
}

/** Reads the list, leaves out the first members and adds as many, as a journal does that is full. */
export async function moveOn(count: number, diesAfterWrites?: number) {
  const list: unknown[] = JSON.parse((await keyValue.getItem('journal')) ?? '[]');
  const next = Number(list.at(-1) ?? 0) + 1;
  // With 70, a list of 1 to 200 becomes 71 to 270; an empty one starts at 1. As the numbers run
  // on, a lost or doubled member shows at once.
  const members = [...list.slice(count), ...Array.from({ length: count }, (_, index) => next + index)];
  if (diesAfterWrites !== undefined) {
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', after: diesAfterWrites, effect: 'die' }]);
  }
  // Blanks make a member long.
  await keyValue.setList(
    'journal',
    members.map((member) => String(member).padStart(2000)),
  );
}

export const readJournal = async (): Promise<number[]> => JSON.parse((await keyValue.getItem('journal'))!);
