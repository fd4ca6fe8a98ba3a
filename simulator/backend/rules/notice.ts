/*
 * Works out from the stored notices, acknowledgments and consents what a worker has agreed to and
 * whether the phone may sense his location. noticeStatus combines the three, and consentSummary
 * builds on its result. Nothing is written here: each call derives the answer afresh for the given
 * time.
 */
import type { Document, Reader } from '../store';
import type { SignedIn } from './sessions';

/** The newest notice that the firm has published. */
export function publishedNotice(db: Reader, companyId: string): Document<'notices'> | null {
  // Takes the last row as the newest, and so relies on the order in which the store lists them.
  return db.all('notices', (one) => one.companyId === companyId).at(-1) ?? null;
}

export function acknowledgmentOf(
  db: Reader,
  workerId: string,
  noticeId: string | undefined,
): Document<'noticeAcknowledgments'> | null {
  // A later acknowledgment of the same notice replaces the earlier choice.
  return (
    db.all('noticeAcknowledgments', (one) => one.workerId === workerId && one.noticeId === noticeId).at(-1) ?? null
  );
}

/** Where the worker stands towards the firm's notice, and whether the phone may sense the location. */
export function noticeStatus(db: Reader, { worker, company }: SignedIn, now: number) {
  const notice = company.usesWorkerNotice ? publishedNotice(db, company._id) : null;
  const acknowledged = notice && acknowledgmentOf(db, worker._id, notice._id);
  // A notice whose inForceFrom equals now is already in force.
  const inConsultation = notice !== null && notice.inForceFrom > now;
  const state = stateOf(company.usesWorkerNotice, notice, acknowledged);
  const consent = consentOf(db, worker._id)?.state ?? 'missing';

  // The first obstacle wins, and null means that sensing is allowed. An acknowledged notice that
  // starts tomorrow gives "notice_in_consultation" even if consent was accepted. A firm without
  // notices goes straight to the consent.
  const sensingReason = () => {
    if (state === 'not_published' || state === 'needs_acknowledgment') return `notice_${state}`;
    if (inConsultation) return 'notice_in_consultation';
    if (acknowledged?.choice === 'no_app') return 'application_not_used';
    return consent === 'accepted' ? null : `consent_${consent}`;
  };
  return {
    state,
    noticeId: notice?._id ?? null,
    version: notice?.version ?? null,
    inForceFrom: notice?.inForceFrom ?? null,
    inConsultation,
    choice: acknowledged?.choice ?? null,
    acknowledgedAt: acknowledged?.recordedAt ?? null,
    sensingAllowed: sensingReason() === null,
    sensingReason: sensingReason(),
  };
}

function stateOf(usesNotice: boolean, notice: object | null, acknowledged: object | null) {
  if (!usesNotice) return 'legacy';
  if (!notice) return 'not_published';
  return acknowledged ? 'acknowledged' : 'needs_acknowledgment';
}

/**
 * Leaves out the worker's side, so the same document suits every reader.
 */
export function noticeDocument(notice: Document<'notices'>, now: number) {
  const { _id, textSha256, title, sections, inForceFrom } = notice;
  return { noticeId: _id, textSha256, title, sections, inConsultation: inForceFrom > now, inForceFrom };
}

export function consentOf(db: Reader, workerId: string): Document<'consents'> | null {
  return db.first('consents', (one) => one.workerId === workerId);
}

/** The disclosure that every choice of this backend was made on. */
export const CONSENT_VERSION = '1.0';

export function consentSummary(db: Reader, signedIn: SignedIn, now: number) {
  const status = noticeStatus(db, signedIn, now);
  const consent = consentOf(db, signedIn.worker._id);
  // Means that a choice stands, not that it was a yes: trackingAccepted asks for "accepted" as
  // well. During consultation both can be true while the notice's sensingAllowed is still false.
  const hasConsent =
    (status.state === 'legacy' || status.state === 'acknowledged') && consent !== null && consent.state !== 'withdrawn';
  return {
    requiresConsent: !hasConsent,
    hasConsent,
    trackingAccepted: hasConsent && consent.state === 'accepted',
    consentVersion: CONSENT_VERSION,
    notice: status,
  };
}
