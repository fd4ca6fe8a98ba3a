import { backend, phone, readLedger } from './links';
import type { Screen } from './Phone';

export async function readPhone() {
  const [now, time, position, network, permissions, settingsPage, notifications] = await Promise.all([
    phone.time.now(),
    phone.time.state(),
    phone.position.state(),
    phone.network.state(),
    phone.permissions.state(),
    phone.settings.page(),
    phone.notifications.state(),
  ]);
  const [isRunning, appState, projection, coreOutbox, ledger] = await Promise.all([
    phone.application.isRunning(),
    phone.application.state(),
    phone.attendanceCore.projection(),
    phone.attendanceCore.outbox(),
    readLedger(),
  ]);
  return {
    now,
    wallClock: now + time.wallErrorMs,
    wallError: time.wallErrorMs,
    place: position.place,
    network,
    permissions,
    settingsPage,
    notifications,
    isRunning,
    appState,
    projection,
    coreOutbox,
    ledger,
  };
}

export async function readBackend(workerId: string) {
  const [workers, projects, nextShift, entries, journal] = await Promise.all([
    backend.listWorkers(),
    backend.listProjects(),
    backend.nextShift({ workerId }),
    backend.listEntries({ workerId }),
    backend.readJournal(),
  ]);
  return { workers, projects, nextShift, entries, journal };
}

export type PhoneReading = Awaited<ReturnType<typeof readPhone>>;
export type BackendReading = Awaited<ReturnType<typeof readBackend>>;

/** Carries out what a button ordered, shows its failure, and reads everything again. */
export type Act = (work: () => Promise<unknown>) => void;

/** What every card of the office's and the phone's page is given. It reads the rest itself, with `useReading`. */
export interface CardProps {
  /** The worker chosen on the page. */
  workerId: string;
  reading: PhoneReading;
  backendReading: BackendReading;
  screen: Screen;
  act: Act;
}
