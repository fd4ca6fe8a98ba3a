/*
 * Lets the runner's tests change a worker's employer: one helper adds a company to the backend,
 * the other moves the worker and signs him in anew.
 */
import { ION } from '@/services/offlineSync/testing';
import { attendanceRecoveryService } from '@/services/recovery';
import { signIn } from '@/services/recovery/testing';
import { useAuthStore } from '@/store/authStore';
import type { withRestores } from '../testing';

type World = ReturnType<typeof withRestores>;

export function newCompany(world: World): string {
  const company = { name: 'Alta SRL', usesWorkerNotice: true, versionGate: null };
  return world.backend().change((db) => db.insert('companies', company)._id);
}

/** Answers the company before. */
export async function moveWorkerTo(world: World, companyId: string): Promise<string> {
  const before = world.backend().change((db) => {
    const { companyId: former } = db.get('workers', ION)!;
    db.patch('workers', ION, { companyId });
    return former;
  });
  // The backend already names the new company when the old session is cleared, and the auth store
  // follows last to match it.
  await attendanceRecoveryService.clearForLogout();
  signIn(world.newSession());
  useAuthStore.setState({ user: { id: ION, workerId: ION, companyId } as never });
  return before;
}
