/*
 * Runs the linter over planted lines and checks that it complains of the refused ones alone. The
 * test writes each refused line followed by its allowed twin, and lint puts them into a service
 * file in a temporary folder beside copies of the project's rules, then reads line numbers and
 * words from the printed report. The copied paths are relative, so the test must run from the
 * project's root.
 */
import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

/** A line that somebody plants into a service, the end of the complaint, and a line like it that stands. */
const PLANTED: [refused: string, complaint: string, allowed: string][] = [
  ['activeSessionPointer.remove();', 'pointer has its writers', 'activeSessionPointer.read();'],
  ["keyValue.setItem('@time_tracking_active_session', '');", 'pointer has its writers', "keyValue.setItem('@a', '');"],
  ["convex.mutation('tasks:start');", 'never sends later', "convex.watchQuery('tasks:list');"],
  ["export const a = ['pending', 'retrying'];", 'names beside the schema', "export const b = ['pending', 'later'];"],
];

/** The numbers of the lines of which the linter complains, with its words. */
function lint(lines: string[]): Map<number, string> {
  const folder = mkdtempSync(join(tmpdir(), 'lint-rules-'));
  try {
    for (const part of ['biome.json', 'tools/lint']) cpSync(part, join(folder, part), { recursive: true });
    const domain = join(folder, 'src/services/kiosk');
    mkdirSync(domain, { recursive: true });
    writeFileSync(join(domain, 'planted.ts'), lines.join('\n'));
    const { stdout } = spawnSync(resolve('node_modules/.bin/biome'), ['lint', '--reporter=github'], {
      cwd: folder,
      encoding: 'utf8',
    });
    const complaints = stdout.matchAll(/line=(\d+).*?::(.*)/g);
    return new Map([...complaints].map(([, line, words]) => [Number(line), words!]));
  } finally {
    rmSync(folder, { recursive: true });
  }
}

test('the linter refuses what is decided elsewhere, and nothing like it', () => {
  const complaints = lint(PLANTED.flatMap(([refused, , allowed]) => [refused, allowed]));
  // Each pair fills two lines, so the third refused line is number 5; a complaint about an even
  // line breaks the equality.
  expect([...complaints]).toEqual(PLANTED.map(([, words], index) => [2 * index + 1, expect.stringContaining(words)]));
});
