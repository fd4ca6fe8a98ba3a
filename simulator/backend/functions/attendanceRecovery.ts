/*
 * Enrols a phone's key for attendance recovery in two steps. `openEnrollment` ties the device to
 * the session and stores a challenge with a fresh message; `completeEnrollment` wants that message
 * signed with the matching private key, then records the install and gives out a grant. The stored
 * challenge links the two calls: it holds the key, the message and the expiry, and later the
 * grant's id. Both calls must come from the same worker and device.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import { installKeyIdOf, refuseUnless, requireSignature } from '../rules/recovery/grants';
import { bindDevice, newSecret, requireSession } from '../rules/sessions';

/**
 * Five minutes is 300,000 ms for signing the challenge; the grant below lasts a day, 86,400,000
 * ms.
 */
const CHALLENGE_LIFE = 5 * 60_000;
const GRANT_LIFE = 24 * 3_600_000;

const session = { sessionToken: v.string(), deviceId: v.string() };

/** A phone sends the same request id at every start, and gets a fresh challenge each time. */
export const openEnrollment = mutation({
  args: { ...session, requestId: v.string(), publicKeySpki: v.string() },
  run(context, { sessionToken, deviceId, requestId, publicKeySpki }) {
    const { db, now } = context;
    const { session: own, worker } = requireSession(context, sessionToken);
    refuseUnless(deviceId && bindDevice(db, own, deviceId), 'recovery_device_mismatch');
    const keyId = installKeyIdOf(publicKeySpki);
    refuseUnless(keyId, 'recovery_install_key_invalid');
    const { _id: workerId, companyId } = worker;
    const earlier = db.first('recoveryChallenges', (one) => one.workerId === workerId && one.requestId === requestId);
    // A request id stays with the key it was first used with. This must be checked before the old
    // challenge is removed, as that row is the only record of the key compared here.
    refuseUnless(!earlier || earlier.keyId === keyId, 'recovery_request_identity_conflict');
    // Removing the old challenge means its id no longer works, so a signature over the earlier
    // message cannot complete the enrolment.
    if (earlier) db.remove('recoveryChallenges', earlier._id);

    // The new secret makes every message different, and the other parts bind the signature to one
    // company, worker and key. The exact string is stored, because the signature is checked
    // against it and not against a rebuilt one.
    const message = JSON.stringify(['attendance_recovery_enrollment_v1', companyId, workerId, keyId, newSecret()]);
    const challenge = { workerId, requestId, keyId, publicKeySpki, message, expiresAt: now + CHALLENGE_LIFE };
    return { challengeId: db.insert('recoveryChallenges', challenge)._id, message, companyId, workerId, keyId };
  },
});

export const completeEnrollment = mutation({
  args: { ...session, challengeId: v.string(), signature: v.string() },
  run(context, { sessionToken, deviceId, challengeId, signature }) {
    const { db, now } = context;
    const { session: own, worker } = requireSession(context, sessionToken);
    // The device is only compared here, not bound, so `openEnrollment` has to come first or the
    // session must already know the device.
    refuseUnless(own.deviceId === deviceId, 'recovery_device_mismatch');
    const { _id: workerId, companyId } = worker;
    const challenge = db.get('recoveryChallenges', challengeId);
    refuseUnless(challenge?.workerId === workerId, 'recovery_challenge_unknown');
    // A challenge is refused from the very millisecond it expires.
    refuseUnless(challenge.expiresAt > now, 'recovery_challenge_expired');
    const { keyId, publicKeySpki } = challenge;
    // Nothing has been written up to this point, and a bad signature must stop the call before the
    // install and grant are touched.
    requireSignature(publicKeySpki, challenge.message, signature);

    const known = db.first(
      'recoveryInstalls',
      (one) => one.companyId === companyId && one.workerId === workerId && one.keyId === keyId,
    );
    // A key enrolled before keeps its install, and only the device is updated; `isRetired` stays
    // as it was.
    const { _id: installId } = known
      ? db.patch('recoveryInstalls', known._id, { deviceId })
      : db.insert('recoveryInstalls', { companyId, workerId, keyId, publicKeySpki, deviceId, isRetired: false });
    // Completing the same challenge again, say after a lost answer, finds the grant through the id
    // saved below and returns it with its first expiry. Without that patch, each repeat would make
    // another grant.
    const { _id: grantId, expiresAt } =
      db.get('recoveryGrants', challenge.grantId) ??
      db.insert('recoveryGrants', { installId, expiresAt: now + GRANT_LIFE });
    db.patch('recoveryChallenges', challengeId, { grantId });
    return { companyId, workerId, keyId, purpose: 'upload_only', installId, grantId, expiresAt };
  },
});
