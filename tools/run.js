const { spawn } = require('node:child_process');
const { createHash } = require('node:crypto');
const { readdirSync, readFileSync } = require('node:fs');
const { join, relative } = require('node:path');

const ROOT = join(__dirname, '..');

/** A program that came with the packages. */
const installed = (program) => join(ROOT, 'node_modules/.bin', program);

function filesBelow(path) {
  const entries = readdirSync(path, { withFileTypes: true, recursive: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath ?? entry.path, entry.name));
}

/** Changes with these files and folders, except for their tests. */
function fingerprint(sources) {
  const hash = createHash('sha256');
  for (const source of sources) {
    const path = join(ROOT, source);
    const files = /\.\w+$/.test(source) ? [path] : filesBelow(path).sort();
    for (const file of files.filter((name) => !/\.test\.tsx?$/.test(name))) {
      hash.update(relative(ROOT, file)).update(readFileSync(file));
    }
  }
  return hash.digest('hex');
}

/** Answers how it ended and all that it printed; never fails. */
function run(command, args, env = {}) {
  return new Promise((done) => {
    const started = Date.now();
    const child = spawn(command, args, {
      cwd: ROOT,
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    const keep = (text) => {
      output += text;
    };
    child.stdout.on('data', keep);
    child.stderr.on('data', keep);
    const end = (isGood) => done({ isGood, output, seconds: Math.round((Date.now() - started) / 1000) });
    child.once('error', (error) => {
      keep(`${error.message}\n`);
      end(false);
    });
    child.once('close', (code) => end(code === 0));
  });
}

/** A failure that the reader can do something about: shown as it stands, without a stack. */
class Advice extends Error {}

/** The command line's own outermost function: every failure becomes text and an exit code. */
function main(work) {
  work().catch((error) => {
    console.error(error instanceof Advice ? `\n${error.message}` : error);
    process.exit(1);
  });
}

module.exports = { ROOT, Advice, filesBelow, fingerprint, installed, main, run };
