import { execFileSync } from 'node:child_process';

/**
 * A port of this process, below those that the system hands out. Each test starts a backend of its own at it, and in
 * between the system would give it to another connection.
 */
const FIRST_TRIED = 11_000 + (process.pid % 20_000);
const FIND_FREE_PORT = `
  function tryPort(port) {
    const server = require('node:net').createServer();
    server.once('error', () => tryPort(port + 1));
    server.listen(port, '127.0.0.1', () => server.close(() => console.log(port)));
  }
  tryPort(${FIRST_TRIED});`;

/**
 * Import this first: the session store reads the address of its backend when it is loaded, which is before a test can
 * start one.
 */
export const BACKEND_PORT = Number(execFileSync(process.execPath, ['-e', FIND_FREE_PORT], { encoding: 'utf8' }));
process.env.EXPO_PUBLIC_CONVEX_URL = `http://127.0.0.1:${BACKEND_PORT}`;
