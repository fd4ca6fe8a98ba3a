import { getWorkerSessionDeviceInfo, type WorkerSessionDeviceInfo } from '@/services/foundation/buildInfo';
import { deviceIdentityService } from '@/services/foundation/deviceIdentity';

export type WorkerSessionDevice = WorkerSessionDeviceInfo & { deviceId?: string };

/** Phone and build, as every sign-in and refresh describes them. */
export async function buildWorkerSessionDeviceInfo(): Promise<WorkerSessionDevice> {
  const deviceId = await deviceIdentityService.getDeviceId().catch(() => null);
  return { ...getWorkerSessionDeviceInfo(), ...(deviceId && { deviceId }) };
}

/** The session check is a GET, so it carries the same description in its headers. */
export async function buildWorkerSessionValidationHeaders(sessionToken: string): Promise<Record<string, string>> {
  const device = await buildWorkerSessionDeviceInfo();
  const described: [string, string | undefined][] = [
    ['X-Worker-Device-Id', device.deviceId],
    ['X-Worker-Device-Fingerprint', device.fingerprint],
    ['X-Worker-Native-Build-Version', device.nativeBuildVersion],
    ['X-Worker-Platform', device.platform],
  ];
  return {
    Authorization: `Bearer ${sessionToken}`,
    ...Object.fromEntries(described.flatMap(([name, value]) => (value?.trim() ? [[name, value.trim()]] : []))),
  };
}
