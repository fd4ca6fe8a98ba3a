const { accessSync, constants } = require('node:fs');
const { delimiter, join } = require('node:path');

/** Where the first of these programs lies on PATH, or null. */
function findProgram(...names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const path = join(folder, name);
      try {
        accessSync(path, constants.X_OK);
        return path;
      } catch {}
    }
  }
  return null;
}

module.exports = { findProgram };
