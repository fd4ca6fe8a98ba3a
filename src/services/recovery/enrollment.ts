/*
 * Enrollment runs as a fixed chain: read the phone's key, open a challenge for it, sign the
 * message, trade the signature for a grant, fetch the remote key, and configure the native core.
 * Each answer that names a company, worker and key must match the ones the run began with. The
 * request id is stored before it is sent, so a run that was cut short continues under the same id.
 * The owner is checked again after the waits, since the worker may change during one.
 */
import type { NativeDeviceIdentity } from '#platform/attendanceCore';
import { errorText } from '@/utils/errorText';
import { officeTime } from '@/utils/time';
import { agreeIn, demand, importText } from './formats';
import type { IsCurrent, WorkerScope } from './scope';

interface Enrolled {
  companyId: string;
  workerId: string;
  keyId: string;
}

export interface RecoveryEnrollmentInput {
  owner: WorkerScope;
  /** Where the native core is to upload. */
  backendUrl: string;
  isCurrent: IsCurrent;
  randomId(): string;
  request: { read(): Promise<string | null>; write(id: string): Promise<void> };
  native: {
    identity(): Promise<NativeDeviceIdentity | null>;
    sign(message: string): Promise<{ keyId: string; signature: string }>;
    configure(configuration: object): Promise<void>;
  };
  remote: {
    open(args: {
      requestId: string;
      publicKeySpki: string;
    }): Promise<Enrolled & { challengeId: string; message: string }>;
    finish(args: {
      challengeId: string;
      signature: string;
    }): Promise<Enrolled & { purpose: string; installId: string; grantId: string; expiresAt: number }>;
    key(): Promise<{ publicKeySpki: string; keyVersion: string; fingerprint: string }>;
  };
}

export interface RecoveryEnrollment {
  installKeyId: string;
  installId: string;
  grantId: string;
  expiresAt: number;
}

/** Proves that this phone holds its install key, and hands the native core the grant under which it uploads. */
export async function enrollAttendanceRecovery(input: RecoveryEnrollmentInput): Promise<RecoveryEnrollment> {
  const { request, native, remote } = input;
  const { companyId, workerId } = input.owner;
  const checkOwner = () => demand(input.isCurrent(), 'recovery_owner_changed');
  // Writes the id before returning it. If the phone stops after the remote has seen the id, the
  // next run can still repeat it.
  const newRequestId = async () => {
    checkOwner();
    const id = input.randomId();
    await request.write(id);
    return id;
  };

  checkOwner();
  const { status, keyId, publicKey } = (await native.identity()) ?? {};
  demand(
    status === 'ready' && importText(keyId) && typeof publicKey === 'string' && publicKey,
    'recovery_native_key_unavailable',
  );
  const isOurs = (answer: Enrolled) =>
    agreeIn(answer, { companyId, workerId, keyId }, ['companyId', 'workerId', 'keyId']);

  const open = (requestId: string) => remote.open({ requestId, publicKeySpki: publicKey });
  // A missing or empty stored id is replaced first. An identity conflict gets one retry under a
  // fresh id; if that retry fails too, its error goes to the caller.
  const challenge = await open((await request.read()) || (await newRequestId())).catch(async (error) => {
    if (!errorText(error).includes('recovery_request_identity_conflict')) throw error;
    return open(await newRequestId());
  });
  checkOwner();
  demand(isOurs(challenge), 'recovery_enrollment_scope');
  const signed = await native.sign(challenge.message);
  // The key could have been replaced between identity() and sign(), and the challenge was opened
  // for the earlier one.
  demand(signed.keyId === keyId, 'recovery_install_key_changed');

  const proof = { challengeId: challenge.challengeId, signature: signed.signature };
  const grant = await remote.finish(proof).catch(async (error) => {
    // Storing a new id makes the next run open a new challenge. This run still fails with the
    // original error.
    if (errorText(error).includes('recovery_challenge_expired')) await newRequestId();
    throw error;
  });
  checkOwner();
  const { installId, grantId, expiresAt } = grant;
  demand(
    isOurs(grant) && grant.purpose === 'upload_only' && importText(installId) && importText(grantId),
    'recovery_enrollment_scope',
  );
  // A grant that expires at this very moment counts as expired. Here too the stored id is
  // replaced, so that the next run does not repeat the request that led to this grant.
  if (!Number.isSafeInteger(expiresAt) || expiresAt <= officeTime.now()) {
    await newRequestId();
    throw new Error('recovery_grant_expired');
  }

  const { publicKeySpki, keyVersion, fingerprint } = await remote.key();
  checkOwner();
  await native.configure({
    companyId,
    workerId,
    installKeyId: keyId,
    grantId,
    expiresAt,
    backendUrl: input.backendUrl,
    publicKeySpki,
    keyVersion,
    keyFingerprint: fingerprint,
  });
  checkOwner();
  return { installKeyId: keyId, installId, grantId, expiresAt };
}
