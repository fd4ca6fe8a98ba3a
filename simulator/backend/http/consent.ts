/*
 * Answers the phone's calls about tracking consent and the worker notice. Most handlers are
 * wrapped so that the bearer token becomes a signed-in worker before they run, and a rejected
 * session ends in a 401. Acknowledging a notice stores the choice and the drawing, then records
 * the consent that follows from them. The key stored with the drawing later forms the link that
 * reading the notice hands out, and that link is answered without a session.
 */
import { recordConsent } from '../rules/consent';
import { acknowledgmentOf, consentSummary, noticeDocument, noticeStatus, publishedNotice } from '../rules/notice';
import { findSession, newSecret, type SignedIn } from '../rules/sessions';
import type { NoticeChoice } from '../schema';
import { bearerToken, type HttpAction, type HttpAnswer, type HttpRequest, textOf } from './action';

const CHOICES: readonly NoticeChoice[] = ['personal_phone', 'work_phone', 'no_app'];
const SIGNATURE_PATH = '/consent/worker/notice/signature';
const LONGEST_SIGNATURE = 200_000;

function refused(error: string, status = 400): HttpAnswer {
  return { status, body: { success: false, error } };
}

/**
 * A string from findSession means that no session was found. Its exact text is not passed on: the
 * phone gets invalid_session in each such case.
 */
function forWorker(answer: (request: HttpRequest, signedIn: SignedIn) => HttpAnswer): HttpAction {
  return (request) => {
    const found = findSession(request.db, bearerToken(request), request.now);
    return typeof found === 'string' ? refused('invalid_session', 401) : answer(request, found);
  };
}

/** The phone reads a rejected session only from an answer that succeeded. */
const check: HttpAction = (request) => {
  const found = findSession(request.db, bearerToken(request), request.now);
  return {
    body: typeof found === 'string' ? { reason: 'invalid_session' } : consentSummary(request.db, found, request.now),
  };
};

const accept = forWorker(({ db, now, body }, signedIn) => {
  // Only a real boolean counts: "true" as text or a missing member is refused before anything is
  // recorded.
  if (typeof body.trackingAccepted !== 'boolean') return refused('invalid_choice');
  const state = body.trackingAccepted ? 'accepted' : 'declined';
  recordConsent(db, signedIn, state, now, textOf(body, 'policyDocHash') || undefined);
  return { body: { success: true } };
});

const readNotice = forWorker(({ db, now, address }, signedIn) => {
  const { worker, company } = signedIn;
  // A company without the worker notice gets null here, and the null carries on into acknowledged.
  // The answer still succeeds, with its status and names.
  const notice = company.usesWorkerNotice ? publishedNotice(db, company._id) : null;
  const acknowledged = notice && acknowledgmentOf(db, worker._id, notice._id);
  return {
    body: {
      success: true,
      status: noticeStatus(db, signedIn, now),
      notice: notice && noticeDocument(notice, now),
      firmName: company.name,
      workerName: worker.name,
      acknowledged: acknowledged && {
        notice: noticeDocument(notice, now),
        channel: 'app',
        signatureUrl: `${address}${SIGNATURE_PATH}?key=${acknowledged.signatureKey}`,
        recordedAt: acknowledged.recordedAt,
        choice: acknowledged.choice,
      },
    },
  };
});

const acknowledge = forWorker(({ db, now, body }, signedIn) => {
  const { worker, company } = signedIn;
  const notice = publishedNotice(db, company._id);
  // The notice may have been replaced while the worker was reading. Its id and then its text hash
  // must match the published one, so a signature is stored only for the text that was shown.
  if (!notice || textOf(body, 'noticeId') !== notice._id) return refused('notice_changed', 409);
  if (textOf(body, 'textSha256') !== notice.textSha256) return refused('notice_text_mismatch', 409);
  const choice = CHOICES.find((one) => one === body.choice);
  const signatureSvg = textOf(body, 'signatureSvg');
  if (!choice) return refused('invalid_choice');
  // The drawing must begin with the svg tag itself, so an XML declaration in front of it is
  // refused. A length of 200,000 still passes, 200,001 does not.
  if (!signatureSvg.startsWith('<svg') || signatureSvg.length > LONGEST_SIGNATURE) return refused('invalid_signature');

  // With no_app the consent is false even if the phone sent true. With work_phone and true it is
  // true, and the consent recorded below becomes accepted.
  const phoneAccessConsent = body.phoneAccessConsent === true && choice !== 'no_app';
  db.insert('noticeAcknowledgments', {
    companyId: company._id,
    workerId: worker._id,
    noticeId: notice._id,
    choice,
    phoneAccessConsent,
    comment: textOf(body, 'comment') || undefined,
    signatureSvg,
    signatureKey: newSecret(),
    recordedAt: now,
  });
  recordConsent(db, signedIn, phoneAccessConsent ? 'accepted' : 'declined', now);
  // The status is worked out after both writes, so it takes the new acknowledgment into account.
  return { body: { success: true, status: noticeStatus(db, signedIn, now) } };
});

const comment = forWorker(({ db, now, body }, { worker, company }) => {
  const text = textOf(body, 'text');
  if (!text) return refused('empty_comment');
  db.insert('noticeComments', { companyId: company._id, workerId: worker._id, text, recordedAt: now });
  return { body: { success: true } };
});

/** The phone opens this address without headers: the key in it is the permission. */
const signature: HttpAction = ({ db, query }) => {
  const key = query.get('key');
  // Without a key in the address, key is null. It equals no stored key, so the answer is a 404.
  const found = db.first('noticeAcknowledgments', (one) => one.signatureKey === key);
  return found ? { body: found.signatureSvg, contentType: 'image/svg+xml' } : refused('no_such_signature', 404);
};

export const consentActions: Record<string, HttpAction> = {
  'POST /consent/worker/check': check,
  'POST /consent/worker/accept': accept,
  'POST /consent/worker/notice': readNotice,
  'POST /consent/worker/notice/acknowledge': acknowledge,
  'POST /consent/worker/notice/comment': comment,
  [`GET ${SIGNATURE_PATH}`]: signature,
};
