const { spawnSync } = require('node:child_process');
const { readFileSync } = require('node:fs');
const { join, resolve } = require('node:path');
const { ROOT } = require('./run');

const COMPUTER = process.platform === 'darwin' ? 'osx-bin' : 'linux64-bin';
/** The last number aside, two names are the same only where engine and compiler mean the same bytecode. */
const LINE = /^[\d.]+(?=\.\d+$)/;
/** Some compilers answer here with a second object, which stays empty. Under Node nothing would show it. */
const CASE = 'async (isThere, read) => isThere ? { first: 1, second: await read() } : {}';
const COMPLETED = /(%\d+): object, "second"/;

const lineOf = (version) => LINE.exec(version)?.[0];

function isCompiledRight(compiler) {
  const { stdout } = spawnSync(compiler, ['-O', '-dump-ir', '-'], { input: CASE, encoding: 'utf8' });
  const [, completed] = COMPLETED.exec(stdout) ?? [];
  return completed !== undefined && new RegExp(`PhiInst .*${completed}: object`).test(stdout);
}

/** What the bytecode of this compiler would do wrong on a phone, as sentences. */
function faultsOfCompiler(compiler) {
  const { version } = JSON.parse(readFileSync(resolve(compiler, '../../../package.json'), 'utf8'));
  const engines = readFileSync(join(ROOT, 'node_modules/react-native/sdks/hermes-engine/version.properties'), 'utf8');
  const [, engine] = /^HERMES_V1_VERSION_NAME=(.*)$/m.exec(engines);
  const faults = [];
  if (!lineOf(version) || lineOf(version) !== lineOf(engine)) {
    faults.push(`The phone's engine is ${engine}, its compiler ${version}: mend "overrides" in package.json.`);
  }
  if (!isCompiledRight(compiler)) {
    faults.push(`The compiler ${version} loses what an object awaits: "overrides" in package.json names a right one.`);
  }
  return faults;
}

/** The one that Gradle will run: the generated project asks Node for it. */
function compilerOfProject(folder) {
  const build = readFileSync(join(folder, 'app/build.gradle'), 'utf8');
  const [, question, program] = /^ *hermesCommand = new File\((\[.*\])\.execute.* \+ "(.*)"$/m.exec(build);
  const [command, ...args] = JSON.parse(question);
  const { stdout } = spawnSync(command, args, { cwd: folder, encoding: 'utf8' });
  return join(stdout.trim(), '..', program.replace('%OS-BIN%', COMPUTER));
}

module.exports = { compilerOfProject, faultsOfCompiler };
