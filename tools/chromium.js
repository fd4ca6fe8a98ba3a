/**
 * Finds a Chromium or Chrome that can be run, and installs one with apt-get where none is found
 * and the process is root on Debian. A program named in ORVANTA_CHROMIUM goes before those on
 * PATH, and PATH before the fixed place on macOS. Whether the installation worked is judged by
 * searching again, not by apt-get's exit code.
 */
const { existsSync, readFileSync } = require('node:fs');
const { findProgram } = require('./programs');
const { Advice, run } = require('./run');

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
const ON_MACOS = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';
const ADVICE = `The browser tests need Chromium or Google Chrome. Install one, or name its program in ORVANTA_CHROMIUM.
  Debian:  apt-get install chromium`;

function findChromium() {
  const named = process.env.ORVANTA_CHROMIUM;
  if (named) {
    // A wrong name throws here, so neither PATH nor an installation silently takes its place.
    if (existsSync(named)) return named;
    throw new Advice(`ORVANTA_CHROMIUM names ${named}, which does not exist.`);
  }
  return findProgram(...NAMES) ?? (existsSync(ON_MACOS) ? ON_MACOS : null);
}

function mayInstall() {
  // The whole line must match: a derivative with ID=ubuntu and ID_LIKE=debian does not count.
  const isDebian = existsSync('/etc/os-release') && /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8'));
  return isDebian && process.getuid() === 0;
}

/** Answers the browser's program; in a Debian container it is installed where it is missing. */
async function provideChromium() {
  const found = findChromium();
  if (found) return found;
  if (!mayInstall()) throw new Advice(ADVICE);
  console.log('Installing Chromium for the browser tests; that takes about a minute ...');
  const quietly = { DEBIAN_FRONTEND: 'noninteractive' };
  await run('apt-get', ['update'], quietly);
  const { output } = await run('apt-get', ['install', '--yes', '--no-install-recommends', 'chromium'], quietly);
  const installed = findChromium();
  if (installed) return installed;
  console.error(output);
  throw new Advice(ADVICE);
}

module.exports = { provideChromium };
