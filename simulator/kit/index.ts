/*
 * Starts the kit's server, on port 4180 unless PORT is set.
 */
import { createKitServer } from './server';

createKitServer(Number(process.env.PORT ?? 4180)).then(
  ({ address }) => console.log(`The pieces of the screens: ${address}`),
  (error) => {
    console.error(error);
    process.exitCode = 1;
  },
);
