import { connectToPhone } from '@/platform/web/connect';
import { holdEarlyLinks } from './earlyLinks';

/** The page's own server also serves the simulated phone. */
const PHONE_ADDRESS = `${location.origin.replace(/^http/, 'ws')}/phone`;

/** Only after the connection: many modules ask the phone while they load. */
connectToPhone(PHONE_ADDRESS).then(() => {
  holdEarlyLinks();
  const { runStage0Bootstrap } = require('./stage0') as typeof import('./stage0');
  runStage0Bootstrap();
});
