/*
 * Takes recovery packs and recovery points from the phone. Both actions pass through one wrapper,
 * which checks the signed grant first and hands the resulting install to the action. Refusals
 * raised on the way turn into answers with a code.
 */
import { ConvexError, v } from 'convex/values';
import { problemWith } from '../define';
import { type Install, refuseUnless, requireSignedGrant } from '../rules/recovery/grants';
import { storePack } from '../rules/recovery/packs';
import { asCandidate, type Heads, verifyPoint } from '../rules/recovery/points';
import { bearerToken, type HttpAction, type HttpRequest, textOf } from './action';

const HEADS = v.array(v.object({ projectId: v.string(), nativeHead: v.string(), offlineHead: v.string() }));

/** The grant is the bearer token, and the install key signs the named members of the body. */
function underGrant(
  tag: string,
  signed: string[],
  run: (request: HttpRequest, install: Install) => object,
): HttpAction {
  return (request) => {
    const { body } = request;
    try {
      const proof = { grantId: bearerToken(request), signature: textOf(body, 'signature') };
      // The terms are taken in the order of the signed list, not of the body. For points that is
      // the tag with requestId, then projects.
      const terms = signed.map((member) => body[member]);
      // The grant is checked while the argument is being evaluated, so run never starts without an
      // install.
      return { body: run(request, requireSignedGrant(request, proof, tag, terms)) };
    } catch (error) {
      // Only deliberate refusals become a 422. Anything else goes on to the server, which notes a
      // crash and answers 500.
      if (!(error instanceof ConvexError)) throw error;
      return { status: 422, body: { error: error.data.code } };
    }
  };
}

/** What the phone's native core calls; the application never does. */
export const recoveryActions: Record<string, HttpAction> = {
  'POST /api/recovery/packs': underGrant('attendance_recovery_upload_v1', ['packId'], ({ db, body }, install) => {
    refuseUnless(typeof body.text === 'string', 'recovery_pack_unreadable');
    const packId = textOf(body, 'packId');
    storePack(db, install, packId, body.text);
    return { packId };
  }),

  'POST /api/recovery/points': underGrant(
    'attendance_recovery_point_v1',
    ['requestId', 'projects'],
    ({ db, body, now }, install) => {
      const requestId = textOf(body, 'requestId');
      // The shape has to be checked before the cast to Heads below, which checks nothing at run
      // time. An empty requestId is refused with the same code.
      refuseUnless(requestId && problemWith(HEADS, body.projects, 'projects') === null, 'recovery_point_projects');
      const point = verifyPoint(db, install, requestId, body.projects as Heads[], now);
      return { receipt: { ...asCandidate(point), requestId, sourceCut: point.sourceCut }, items: point.items };
    },
  ),
};
