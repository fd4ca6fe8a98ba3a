/*
 * Hands a signed-in phone the public wrapping key with its fingerprint, provided the device it
 * names is the one its session belongs to. The key version is the id of the key's own record, the
 * same value the restore manifest lists under its keys.
 */
import { v } from 'convex/values';
import { action } from '../define';
import { refuseUnless, wrappingKey } from '../rules/recovery/grants';
import { requireSession } from '../rules/sessions';

export const getWrappingKey = action({
  args: { sessionToken: v.string(), deviceId: v.string() },
  run: async ({ transact, now }, { sessionToken, deviceId }) =>
    transact((db) => {
      refuseUnless(requireSession({ db, now }, sessionToken).session.deviceId === deviceId, 'recovery_device_mismatch');
      const { _id: keyVersion, publicKeySpki, fingerprint } = wrappingKey(db);
      return { publicKeySpki, keyVersion, fingerprint };
    }),
});
