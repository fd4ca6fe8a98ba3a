import { execFileSync } from 'node:child_process';

const FIND_FREE_PORT =
  "const s = require('net').createServer().listen(0, '127.0.0.1', () => { console.log(s.address().port); s.close(); })";

/**
 * Import this first: the session store reads the address of its backend when it is loaded, which is before a test can
 * start one.
 */
export const BACKEND_PORT = Number(execFileSync(process.execPath, ['-e', FIND_FREE_PORT], { encoding: 'utf8' }));
process.env.EXPO_PUBLIC_CONVEX_URL = `http://127.0.0.1:${BACKEND_PORT}`;
