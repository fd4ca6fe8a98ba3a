/**
 * Starts the simulated phone on a local port and keeps it running until a signal closes it. The
 * options are read first, so a mistyped one ends in the help text before anything is installed or
 * bundled. The simulator is required inside main, because the packages must be in place by then.
 */
const { join } = require('node:path');
const { parseArgs } = require('node:util');
const { bundleForBrowser } = require('./bundle');
const { installPackages } = require('./packages');
const { Advice, main, ROOT } = require('./run');

const OPTIONS = { port: { type: 'string', default: '8080' }, fresh: { type: 'boolean', default: false } };
const HELP = `npm start                    the phone as it was left
npm start -- --fresh         a new phone, and a new backend
npm start -- --port 8090     a second phone beside the first`;

function readOptions() {
  try {
    // The pattern turns away 0 and 080, the comparison 65536 to 99999. An unknown option makes
    // parseArgs throw, which leads to the same help.
    const { port, fresh } = parseArgs({ options: OPTIONS }).values;
    if (/^[1-9]\d{0,4}$/.test(port) && Number(port) < 65_536) return { port: Number(port), isFresh: fresh };
  } catch {}
  throw new Advice(HELP);
}

main(async () => {
  const { port, isFresh } = readOptions();
  await installPackages();
  // A page that is still open from before asks for the application as soon as it is served.
  await bundleForBrowser();
  // This lets later require calls load TypeScript, so it must precede the simulator.
  require('tsx/cjs');
  const { DEMONSTRATION, startSimulator } = require('../simulator/start');

  // A folder for each port, .phone/8080 by default, keeps a second phone apart from the first.
  const folder = join(ROOT, '.phone', String(port));
  const simulator = await startSimulator({ folder, port, isFresh }).catch((error) => {
    if (error.code !== 'EADDRINUSE') throw error;
    throw new Advice(
      `Port ${port} is in use. End what runs there, or take another one: npm start -- --port ${port + 1}`,
    );
  });
  const end = () => void simulator.close().then(() => process.exit());
  // After one signal its handler is gone, so a second Ctrl-C does not call close again.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, end);

  console.log(`
  The phone and its controls:  ${simulator.panelAddress}
  The same, signing Ion in:    ${simulator.createSignInAddress(DEMONSTRATION.workers.ion)}

  Ctrl-C ends it.`);
});
