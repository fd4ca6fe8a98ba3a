/*
 * Checks that compiled code is kept between processes and is bound to its program, by running
 * small programs through compiledOnce, each time in a new process.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const folder = mkdtempSync(join(tmpdir(), 'compiled-'));
const program = join(folder, 'program.js');
afterAll(() => rmSync(folder, { recursive: true }));

function run(): string {
  const start = `require(${JSON.stringify(require.resolve('./compiledOnce'))})(module, ${JSON.stringify(program)})`;
  return execFileSync(process.execPath, ['-e', start], { encoding: 'utf8' });
}

test('a program is compiled once, and what was kept of another one of its length is not run', () => {
  writeFileSync(program, "// 1\nconst tell = () => process.stdout.write('old');\ntell();");
  expect(run()).toBe('old');
  // The module replaces the kept file by renaming a new one over it, so an unchanged inode shows
  // that the second run wrote nothing.
  const { ino } = statSync(`${program}.compiled`);
  expect(run()).toBe('old');
  expect(statSync(`${program}.compiled`).ino).toBe(ino);

  // Same length as before, so only the first line tells the two programs apart.
  writeFileSync(program, "// 2\nconst tell = () => process.stdout.write('new');\ntell();");
  expect(run()).toBe('new');

  // It finds files of packages, too.
  writeFileSync(program, "// 3\nprocess.stdout.write(require.resolve('node:fs'));");
  expect(run()).toBe('node:fs');
});
