import { mobileConfigFor } from '../rules/mobileConfig';
import { capturePolicyFor } from '../rules/privacyPolicy';
import { findSession } from '../rules/sessions';
import { bearerToken, type HttpAction } from './action';

/** The worker's attendance configuration, or what was allowed on one past day. */
const readConfig: HttpAction = (request) => {
  const { db, now, query } = request;
  const found = findSession(db, bearerToken(request), now);
  if (typeof found === 'string') return { status: 401, body: { success: false, error: found } };
  const dayKey = query.get('captureDayKey');
  if (dayKey === null) return { body: mobileConfigFor(db, found.worker, now) };
  if (!/^\d{4}-\d{2}-\d{2}$/.test(dayKey) || Number.isNaN(Date.parse(dayKey))) {
    return { status: 400, body: { success: false, error: 'invalid_day' } };
  }
  return { body: { success: true, capturePrivacyPolicy: capturePolicyFor(db, found.worker, dayKey) } };
};

export const mobileActions: Record<string, HttpAction> = {
  'GET /api/mobile/bootstrap': readConfig,
  'GET /api/mobile/config': readConfig,
  // The phone compares its clock with the date of this answer.
  'GET /': () => ({ body: 'Orvanta development backend' }),
};
