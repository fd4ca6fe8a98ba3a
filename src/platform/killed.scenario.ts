import { mark } from '@simulator/testing/scenario';
import { sqlite } from '#platform/sqlite';

const KEY = 'ab'.repeat(32);

async function open() {
  const database = await sqlite.open('wages.db');
  await database.applyKey(KEY);
  await database.exec('PRAGMA journal_mode = WAL; CREATE TABLE IF NOT EXISTS hours (day TEXT, minutes INTEGER)');
  return database;
}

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
  const total = await database.first<{ minutes: number | null }>('SELECT sum(minutes) AS minutes FROM hours');
  return { integrity: sound?.integrity_check, minutes: total?.minutes };
}
