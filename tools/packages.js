/**
 * Brings node_modules in line with package-lock.json before other tools rely on it. It refuses a
 * Node that is too old, returns early when the locked versions are already there, and otherwise
 * looks for the build tools on PATH before it lets npm run. What stands in the way is thrown as
 * Advice.
 */
const { existsSync, readFileSync } = require('node:fs');
const { dirname, join } = require('node:path');
const { findProgram } = require('./programs');
const { Advice, ROOT, run } = require('./run');

const OLDEST_NODE = [20, 19];
const COMPILER_ADVICE = `SQLCipher is compiled when the packages are installed. That needs a C++ compiler, make, Python 3 and OpenSSL's headers:
  Debian, Ubuntu:  apt-get install build-essential python3 libssl-dev
  macOS:           xcode-select --install`;

function readPackages(path) {
  try {
    return JSON.parse(readFileSync(join(ROOT, path), 'utf8')).packages;
  } catch {
    // Before the first installation npm's list does not exist; as an empty one it makes the
    // required packages count as missing.
    return {};
  }
}

/** npm keeps a list of what it installed beside the packages. */
function areInstalled() {
  const installed = readPackages('node_modules/.package-lock.json');
  // The empty path is the project itself. Optional packages may be absent, since npm leaves out
  // those meant for other systems.
  return Object.entries(readPackages('package-lock.json')).every(
    ([path, { version, optional }]) => path === '' || optional || installed[path]?.version === version,
  );
}

/** Where Node's headers lie beside it, the compiler needs no download of them. */
function headersOfNode() {
  // From /usr/local/bin/node this gives /usr/local, where include/node is then looked for.
  const prefix = dirname(dirname(process.execPath));
  return existsSync(join(prefix, 'include/node/node_api.h')) ? { npm_config_nodedir: prefix } : {};
}

async function installPackages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  // The minor number counts only within the oldest major: 20.18 is refused, 20.19 and 22.0 pass.
  if (major < OLDEST_NODE[0] || (major === OLDEST_NODE[0] && minor < OLDEST_NODE[1])) {
    throw new Advice(`This is Node ${process.versions.node}; Orvanta needs ${OLDEST_NODE.join('.')} or newer.`);
  }
  if (areInstalled()) return;
  if (!findProgram('c++', 'g++', 'clang++') || !findProgram('make') || !findProgram('python3', 'python')) {
    throw new Advice(COMPILER_ADVICE);
  }
  console.log('Installing packages; the first time takes a minute or two ...');
  const { isGood, output } = await run('npm', ['install', '--no-save', '--no-audit', '--no-fund'], headersOfNode());
  if (isGood) return;
  console.error(output);
  throw new Advice(/sqlcipher/.test(output) ? COMPILER_ADVICE : 'npm could not install the packages: see above.');
}

module.exports = { installPackages };
