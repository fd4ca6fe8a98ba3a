import { crypto } from '#platform/crypto';

/** Names a sign-in without naming its token, so that it can stand in the database. */
export async function officialAttendanceSessionHash(
  companyId: string,
  workerId: string,
  sessionToken: string,
): Promise<string> {
  if (!companyId || !workerId || !sessionToken) throw new Error('official_attendance_authority_missing');
  const signIn = ['official-attendance-display-v2', companyId, workerId, sessionToken];
  const hash = await crypto.sha256(JSON.stringify(signIn));
  if (!/^[0-9a-f]{64}$/.test(hash)) throw new Error('official_attendance_authority_hash_unavailable');
  return hash;
}
