/*
 * Answers the requests that arrive at signed storage addresses. A table maps method and path to a
 * handler, which reads the grant out of the URL and then works with the key, size or owner named
 * there, not with anything else the caller claims. A bad signature or a passed expiry ends in the
 * same 403. Bytes land in the object files, and an upload also gets a row in the store.
 */
import type { IncomingHttpHeaders } from 'node:http';
import type { HttpAnswer } from '../http/action';
import type { Store } from '../store';
import { type GetGrant, type PutGrant, STORAGE_PATHS, type Storage, type UploadGrant } from './index';
import type { Objects } from './objects';

export interface StorageRequest {
  url: URL;
  headers: IncomingHttpHeaders;
  bytes: Buffer;
}

export type StorageActions = Readonly<Record<string, (request: StorageRequest) => HttpAnswer>>;

const UNKNOWN_TYPE = 'application/octet-stream';

const refused = (status: number, code: string): HttpAnswer => ({
  status,
  body: `<Error><Code>${code}</Code></Error>`,
  contentType: 'application/xml',
});
const DENIED = refused(403, 'AccessDenied');

/** What the storage's addresses do, by method and path. The address itself is the permission. */
export function storageActions(objects: Objects, storage: Storage, store: Store, now: () => number): StorageActions {
  // The limit itself is already too late: with `expiresAt` 1000, a request at 999 passes and one
  // at 1000 gets null.
  const liveGrant = <Grant extends { expiresAt: number }>(url: URL) => {
    const grant = objects.grantOf<Grant>(url);
    return grant && now() < grant.expiresAt ? grant : null;
  };
  const serve = (grant: { key: string } | null): HttpAnswer => {
    if (!grant) return DENIED;
    const found = objects.read(grant.key);
    return found ? { body: found.bytes, contentType: found.contentType } : refused(404, 'NoSuchKey');
  };

  return {
    [`GET ${STORAGE_PATHS.get}`]: ({ url }) => serve(liveGrant<GetGrant>(url)),
    // `fileUrl` signs a bare key without `expiresAt`, so `liveGrant` would refuse it: a comparison
    // with undefined is false.
    [`GET ${STORAGE_PATHS.file}`]: ({ url }) => serve(objects.grantOf(url)),

    [`PUT ${STORAGE_PATHS.put}`]({ url, headers, bytes }) {
      const grant = liveGrant<PutGrant>(url);
      if (!grant) return DENIED;
      // Node lowercases incoming header names, so a granted "Content-Type" has to be looked up as
      // "content-type". Headers that the grant does not name are not compared.
      const hasHeaders = Object.entries(grant.headers).every(([name, value]) => headers[name.toLowerCase()] === value);
      if (!hasHeaders || bytes.length !== grant.byteLength) return refused(403, 'SignatureDoesNotMatch');
      objects.write(grant.key, bytes, headers['content-type'] ?? UNKNOWN_TYPE);
      return { body: '' };
    },

    [`POST ${STORAGE_PATHS.upload}`]({ url, headers, bytes }) {
      const grant = liveGrant<UploadGrant>(url);
      if (!grant) return DENIED;
      const { storageId, workerId, purpose } = grant;
      return store.transact((db) => {
        // The storage id was drawn when the address was made, so a row under it means that the
        // address has been used. The look and the insert share one transaction.
        if (db.get('storedFiles', storageId)) return DENIED;
        const contentType = headers['content-type'] ?? UNKNOWN_TYPE;
        storage.keepFile(db, { workerId, purpose, contentType, bytes }, storageId);
        return { body: { storageId } };
      });
    },
  };
}
