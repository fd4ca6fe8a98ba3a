/*
 * Checks how unfinished attendance on the phone is attributed, with the native projection mocked.
 * The first table covers whose visit it is, the second whether a visit already held by the ledger
 * still counts as unfinished. Each case calls the resolver as worker ana of company casa.
 */
import { attendanceCoreModule } from '@/services/attendanceCore';
import { resolveCriticalAttendanceEvidence } from './criticalAttendanceEvidence';

/**
 * The spy is shared by both tables; each case sets its own answer before calling.
 */
const projection = jest.spyOn(attendanceCoreModule, 'getUiProjection');
const ofAna = { workerId: 'ana', companyId: 'casa' };

// The third member stands for both flags: 'own' and 'foreign' each expect exactly one to be true,
// 'none' expects both false.
test.each<[string, unknown, 'own' | 'foreign' | 'none']>([
  ['a clean phone', { ...ofAna, activeSession: null, nativeMaterializationState: 'clean' }, 'none'],
  ['a state that nobody knows', { nativeMaterializationState: 'unknown' }, 'none'],
  ['no projection', null, 'none'],
  ['an open visit', { activeSession: ofAna }, 'own'],
  ['a visit that is being written down', { ...ofAna, nativeMaterializationState: 'pending' }, 'own'],
  ['waiting operations', { ...ofAna, pendingOperationCount: 1 }, 'own'],
  ['their ids alone', { ...ofAna, pendingOperationIds: [' ', 'op_1'] }, 'own'],
  ['blank ids', { ...ofAna, pendingOperationIds: [' '] }, 'none'],
  ["another worker's last transition", { recentTransition: { ...ofAna, workerId: 'ion' } }, 'foreign'],
  ["another company's visit", { activeSession: { ...ofAna, companyId: 'alta' } }, 'foreign'],
  ['a visit of which only the company is known', { activeSession: { companyId: 'casa' } }, 'own'],
  ["nobody's visit", { activeSession: {} }, 'foreign'],
])('%s', async (_what, found, whose) => {
  // The cast lets null and incomplete projections through the type check.
  projection.mockResolvedValue(found as never);
  expect(await resolveCriticalAttendanceEvidence('ana', 'casa')).toMatchObject({
    criticalAttendanceEvidence: whose === 'own',
    criticalAttendanceScopeMismatch: whose === 'foreign',
  });
});

// A transition's own 'done' settles the visit when the core says 'clean', but not when it says
// 'pending'. An open session is unfinished even beside a core state of 'done'.
test.each([
  ['whole', { recentTransition: ofAna, nativeMaterializationState: 'done' }, false],
  [
    'whole, with nothing left to write down',
    { recentTransition: { ...ofAna, materializationState: 'done' }, nativeMaterializationState: 'clean' },
    false,
  ],
  [
    'whole, beside one that is being written down',
    { recentTransition: { ...ofAna, materializationState: 'done' }, nativeMaterializationState: 'pending' },
    true,
  ],
  ['in part', { recentTransition: ofAna, nativeMaterializationState: 'stalled' }, true],
  ['whole, beside a new one', { activeSession: ofAna, nativeMaterializationState: 'done' }, true],
])('a visit that the ledger holds %s', async (_what, found, isUnfinished) => {
  projection.mockResolvedValue(found as never);
  // Only the evidence flag is compared, as each case here belongs to ana.
  expect(await resolveCriticalAttendanceEvidence('ana', 'casa')).toMatchObject({
    criticalAttendanceEvidence: isUnfinished,
  });
});
