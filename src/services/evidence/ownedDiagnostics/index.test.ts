/*
 * Feeds altered diagnostics exports to the reader and checks what it keeps, what it refuses and
 * when it fails. Each test starts from a real export of the simulated phone and changes a copy of
 * it, so that the change under test is the only difference. An export that does not fit gives
 * null, whereas an owner who leaves during the reading makes it reject.
 */
import '@simulator/testing/coreOnBoard';
import { workingPhone } from '@simulator/testing/attendanceCore';
import type { NativeDiagnosticsExport } from '#platform/attendanceCore';
import { onBoard, sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { captureCompleteSession } from '@/store/signedIn';
import { readOwnedNativeDiagnostics } from './index';

type Spoil = (exported: NativeDiagnosticsExport) => unknown;

async function readAfter(spoil: Spoil) {
  await sessionStoreStarted();
  signIn();
  // The deep copy can be altered freely without touching the objects of the simulated phone.
  const exported = JSON.parse(JSON.stringify(await (await workingPhone()).module.exportDiagnostics()));
  onBoard.replaced.exportDiagnostics = async () => {
    // The change is made while the reader waits for the export, after the session was captured.
    // That is what lets signing out count as happening in the middle of a reading.
    spoil(exported);
    return exported;
  };
  return readOwnedNativeDiagnostics(captureCompleteSession()!);
}

/**
 * The export and its health each carry a scope. A test that changes only one of them makes the two
 * disagree.
 */
const scopesOf = ({ captureScope, health }: NativeDiagnosticsExport) => [captureScope!, health.captureScope!];

test('only listed members that the core vouches for are kept, and of its summaries only the sound ones', async () => {
  const storage = { availableBytes: 1, reserveBytes: 0, reservePresent: true, pressureLevel: 'low' };
  const added = {
    storage: { ...storage, path: '/data' },
    timeTrust: { status: 'trusted_server_anchor' },
    latitude: 44,
  };
  const { health, projection } = (await readAfter((exported) => {
    Object.assign(exported.health, added, { oemBrand: 'not vouched for' });
    for (const scope of scopesOf(exported)) scope.qualifiedHealthFields.push(...Object.keys(added));
    // Only one of the two lists is reversed, which shows that their order need not agree.
    exported.captureScope!.qualifiedHealthFields.reverse();
  }))!;
  // Storage comes back without its path. The other three are undefined: the time trust lacks an
  // age, the latitude is vouched for but not a listed member, and the brand is not vouched for.
  expect([health.storage, health.timeTrust, health.latitude, health.oemBrand]).toEqual([storage, ...Array(3)]);
  expect([health.sensingPermitted, projection.trackingEnabled]).toEqual([true, true]);
});

// In the first case both scopes get the same wrong generation, so they agree with each other and
// differ only from the session.
test.each<[string, Spoil]>([
  [
    'another generation',
    (exported) => scopesOf(exported).map((scope) => Object.assign(scope, { sessionGeneration: 9 })),
  ],
  ['another configuration than its health', ({ captureScope }) => Object.assign(captureScope!, { configRevision: 99 })],
  ['another context than its projection', ({ projection }) => Object.assign(projection, { workerContextEpoch: 99 })],
  ['a health without a required member', ({ health }) => Reflect.deleteProperty(health, 'powerState')],
  ['a health that is unsound', ({ health }) => Object.assign(health, { armedGeofenceCount: -1 })],
])('an export of %s is not used', async (_, spoil) => {
  expect(await readAfter(spoil)).toBeNull();
});

test('a reading fails when its owner has gone meanwhile', async () => {
  await expect(readAfter(signOut)).rejects.toThrow('runtime_health_auth_scope_changed');
});
