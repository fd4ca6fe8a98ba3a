/*
 * Loses the answer to a decision that the simulated backend has already carried out, once each for
 * an approval, a rejection and a cancellation. The caller must then hear that the outcome is
 * unknown, on the first try and on repeats, although the backend already holds the new status. A
 * second request, decided through the backend's controls and not through the session, shows the
 * other side: there the same call is refused as changed.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { createRequest } from '@simulator/backend/rules/materials/requests';
import { clock } from '#platform/clock';
import { wasUnheard } from '@/services/foundation/callFailure';
import { singleCalls } from '@/services/foundation/callNow';
import { refusalReason } from '@/services/foundation/refusalReason';
import type { CapturedSession } from '@/store/signedIn';
import { COMPANY, ION, signIn, startApplication, withBackend } from '@/store/testing';
import { decideRequest } from './approvals';
import { cancelMyRequest, type MyRequestRow } from './myMaterials';

const { vasile } = DEMONSTRATION.workers;
const backend = withBackend();
/**
 * Copied before the spy replaces the property on singleCalls, so that server.mutation stays the
 * real function. The mocked call below goes through it.
 */
const server = { ...singleCalls };
const mutation = jest.spyOn(singleCalls, 'mutation');

type Request = ReturnType<typeof createRequest>;
/**
 * The version on which the worker decides. It comes from the request as it was created, so a
 * repeat sends the same old updatedAt.
 */
const seen = ({ _id: requestId, updatedAt }: Request) => ({ requestId, expectedUpdatedAt: updatedAt });

test.each<[string, string, (session: CapturedSession, request: Request) => Promise<void>]>([
  ['approved', vasile, (session, request) => decideRequest(session, 'approve', seen(request))],
  ['rejected', vasile, (session, request) => decideRequest(session, 'reject', { ...seen(request), reason: 'Avem' })],
  [
    'cancelled',
    ION,
    (session, request) => cancelMyRequest(session, { ...request, requestId: request._id } as unknown as MyRequestRow),
  ],
])(
  'a request that was %s with its answer lost is unconfirmed until the list is read, and nobody else is blamed',
  async (status, workerId, decide) => {
    const token = await signIn(await startApplication(), workerId);
    const session = { companyId: COMPANY, workerId, token: () => token } as CapturedSession;
    const requested = () =>
      backend().change((db) =>
        createRequest(
          { db, now: clock.now() },
          {
            ...{ companyId: COMPANY, projectId: DEMONSTRATION.sites.aviatiei, workerId: ION, urgency: 'normal' },
            ...{ items: [{ materialName: 'Sfoară', unit: 'buc', quantityMilli: 2000 }], createdAt: clock.now() },
          },
        ),
      );
    // Turns a rejection into a value and a success into null, so that both reach the expectations.
    const failureOf = (decided: Promise<void>) =>
      decided.then(
        () => null,
        (error: unknown) => error,
      );

    const request = requested();
    // The backend takes the call first and the throw comes after it, as when a connection drops
    // before the answer arrives. This holds for one call; the repeats below reach the backend
    // undisturbed.
    mutation.mockImplementationOnce(async (...call) => {
      await server.mutation(...call);
      throw new Error('Network request failed');
    });
    expect(wasUnheard(await failureOf(decide(session, request)))).toBe(true);
    expect(backend().change((db) => db.get('materialRequests', request._id))!.status).toBe(status);
    // The request has changed since it was seen, but by this worker's own first try, so a repeat
    // must not end as 'changed'.
    for (const _ of ['again', 'and again']) expect(wasUnheard(await failureOf(decide(session, request)))).toBe(true);

    const others = requested();
    // The same status and reason as in the 'rejected' row, so an equal outcome alone must not pass
    // for the worker's own decision.
    backend().controls.decideMaterialRequest({ requestId: others._id, status: 'rejected', reason: 'Avem' });
    expect(refusalReason(await failureOf(decide(session, others)))).toBe('changed');
  },
);
