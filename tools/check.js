/**
 * Runs the groups of checks named on the command line, each check as a process of its own, and
 * ends with an error that names those that did not pass. The packages come first, since the
 * programs are started from node_modules/.bin. Two rounds follow, CHECKS and then LAST, and a
 * failure in the first does not keep the second from running.
 */
const { provideChromium } = require('./chromium');
const { installPackages } = require('./packages');
const { Advice, installed, main, run } = require('./run');

/** What git ignores is nobody's work. */
const NOT_IGNORED = ['--vcs-enabled=true', '--vcs-client-kind=git', '--vcs-use-ignore-file=true'];

const CHECKS = {
  types: {
    'types under Node': ['tsc', '-p', 'tsconfig.json'],
    'types on a phone': ['tsc', '-p', 'tsconfig.phone.json'],
    'types in a browser': ['tsc', '-p', 'tsconfig.browser.json'],
  },
  lint: { lint: ['biome', 'check', '--colors=off', ...NOT_IGNORED], 'nothing unused': ['knip', '--no-progress'] },
  tests: { tests: ['jest', '--silent', '--ignoreProjects', 'disorder'] },
};

/** It keeps every core busy by itself. */
const LAST = { tests: { 'stories of disorder': ['jest', '--silent', '--selectProjects', 'disorder'] } };

/** What Jest counted, and otherwise only what went wrong. */
const summaryOf = (output) => /^Tests: +(.*)$/m.exec(output)?.[1] ?? '';
/** SQLCipher reports each page that a test has damaged on purpose. */
const complaintsOf = (output) => output.replace(/^(PASS |.* ERROR CORE sql).*\n/gm, '').trim();

main(async () => {
  const groups = process.argv.slice(2);
  await installPackages();
  // This must be set before the checks start, because run copies process.env into a child when it
  // spawns it.
  if (groups.includes('tests')) process.env.ORVANTA_CHROMIUM = await provideChromium();
  console.log(`Checking ${groups.join(', ')} side by side ...`);

  const failed = [];
  for (const checks of [CHECKS, LAST]) {
    // With "types tests" the first round starts four processes at once and the second round one.
    // As run answers a failure instead of rejecting, the others still finish and are reported.
    await Promise.all(
      groups
        .flatMap((group) => Object.entries(checks[group] ?? {}))
        .map(async ([name, [program, ...args]]) => {
          const { isGood, output, seconds } = await run(installed(program), args);
          console.log(`${isGood ? '✓' : '✗'} ${name}, ${seconds} s  ${summaryOf(output)}`);
          if (isGood) return;
          console.log(`\n${complaintsOf(output)}\n`);
          failed.push(name);
        }),
    );
  }
  if (failed.length > 0) throw new Advice(`See above what is wrong with: ${failed.join(', ')}.`);
});
