import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BACKEND_PORT } from '@/services/offlineSync/testing/backendAddress';
import { type Backend, createBackend, DEMONSTRATION } from '../backend';
import type { PhoneControl } from '../phone';
import { createPhoneServer, type PhoneServer } from '../phone/server';
import { allowEverything, standOn } from './workersPhone';

const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };
const { ion: workerId } = DEMONSTRATION.workers;

/** A worker who has signed in, let his site be watched, and put the phone away at the beginning of a shift. */
export interface PhoneInPocket {
  folder: string;
  server: PhoneServer;
  phone: PhoneControl;
  backend: Backend;
  shiftStart: number;
  arrive(siteId?: string): void;
  leave(): void;
  close(): Promise<void>;
}

/** Its application is started by Android alone, and there is what the scenario beside `attendanceRoad.scenario` adds. */
export async function putPhoneIntoPocket(
  headlessApplication = './src/startup/attendanceRoad.scenario',
  prepare: (backend: Backend) => void = () => undefined,
): Promise<PhoneInPocket> {
  const folder = mkdtempSync(join(tmpdir(), 'phone-in-pocket-'));
  const server = await createPhoneServer({ folder: join(folder, 'phone'), headlessApplication });
  const phone = server.phone.control;
  const backend = await createBackend({ folder: join(folder, 'backend'), clock: phone.time, port: BACKEND_PORT });
  server.phone.onTimeMoved(backend.timeMoved);
  prepare(backend);
  allowEverything(phone, backend);
  const leave = () => phone.position.place(FAR_AWAY);
  leave();
  // Until then nothing is to happen on the phone.
  phone.attendanceCore.setInstalled(false);
  const shiftStart = backend.controls.nextShift({ workerId })!;
  await phone.time.advance(shiftStart - phone.time.now());
  phone.attendanceCore.setInstalled(true);
  await phone.application.wake('BeginWork', { link: backend.controls.createSignInLink({ workerId }) });
  await phone.application.kill();
  return {
    folder,
    server,
    phone,
    backend,
    shiftStart,
    arrive: (siteId = DEMONSTRATION.sites.aviatiei) => standOn(phone, backend, siteId),
    leave,
    async close() {
      await server.close();
      await backend.close();
      rmSync(folder, { recursive: true });
    },
  };
}
