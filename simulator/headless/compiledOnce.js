const { randomBytes } = require('node:crypto');
const { readFileSync, renameSync, writeFileSync } = require('node:fs');
const { createRequire, wrap } = require('node:module');
const { dirname } = require('node:path');
const { constants, Script } = require('node:vm');

function readIfThere(path) {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.alloc(0);
  }
}

/**
 * Runs a program in the place of that module. What the first process has compiled by then is kept for the next ones, behind
 * the program's first line: the engine itself would take it for any program of the same length.
 */
module.exports = (module, path) => {
  const program = readFileSync(path, 'utf8');
  const name = Buffer.from(program.slice(0, program.indexOf('\n')));
  const kept = readIfThere(`${path}.compiled`);
  const isKept = kept.subarray(0, name.length).equals(name);
  const script = new Script(wrap(program), {
    filename: path,
    cachedData: isKept ? kept.subarray(name.length) : undefined,
    importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
  });
  script.runInThisContext()(module.exports, createRequire(path), module, path, dirname(path));
  if (isKept && !script.cachedDataRejected) return;
  // The process may be killed meanwhile, and others write the same.
  const next = `${path}.${randomBytes(4).toString('hex')}.part`;
  writeFileSync(next, Buffer.concat([name, script.createCachedData()]));
  renameSync(next, `${path}.compiled`);
};
