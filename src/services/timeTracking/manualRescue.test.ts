/*
 * Checks at which projects an arrival may be recorded without a position, which reason a refusal
 * gives, and what the worker reads while his automatic location is paused. The cases start from
 * one owner, one scope and one request that is allowed, and lay changes over them. The refusals
 * are also stacked on each other, which tests the order in which the reasons win and not merely
 * that each exists.
 */
import { clock } from '#platform/clock';
import { publishedPolicy } from '@/services/attendanceCore/testing';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import {
  getPontajManualRescueProjects,
  type ManualRescueRequest,
  resolvePontajManualRescue,
  resolvePontajPrivacyPause,
} from './manualRescue';

const owner = { companyId: 'firma-1', workerId: 'ana' };
/**
 * The id ' yard' begins with a blank, so it differs from its trimmed form and does not count as an
 * allowed id.
 */
const scope: ManualAttendanceScope = {
  ...owner,
  source: 'authenticated_worker_snapshot',
  kind: 'assigned',
  sessionGeneration: 3,
  projectIds: ['house', 'school', ' yard'],
};
/**
 * Two of these six survive. The second 'house' repeats the first under other key names, the second
 * 'school' belongs to another company, 'yard' fails on the blank in the scope, and 'bridge' is not
 * in the scope at all. The name ' House ' comes out trimmed.
 */
const candidates = [
  { _id: 'house', name: ' House ', companyId: 'firma-1' },
  { convex_id: 'house', name: 'House', company_id: 'firma-1' },
  { id: 'school', name: 'School', company_id: 'firma-1' },
  { _id: 'school', name: 'School', companyId: 'other' },
  { _id: 'yard', name: 'Yard', companyId: 'firma-1' },
  { _id: 'bridge', name: 'Bridge', companyId: 'firma-1' },
];

test('an arrival without a position is possible at the worker’s own projects, each once', () => {
  const projects = (change?: Partial<ManualAttendanceScope>) =>
    getPontajManualRescueProjects(candidates, owner, { ...scope, ...change });
  const both = [
    { projectId: 'house', projectName: 'House' },
    { projectId: 'school', projectName: 'School' },
  ];
  expect(projects()).toEqual(both);
  // A validUntil ahead of the clock keeps the scope usable, one behind it empties the list. The
  // base scope has none and so does not run out.
  expect(projects({ validUntil: clock.now() + 1000 })).toEqual(both);
  expect(projects({ validUntil: clock.now() - 1 })).toEqual([]);
  expect(projects({ workerId: 'ion' })).toEqual([]);
  // A worker id of blanks trims to nothing, so the owner is not identified and no candidate is
  // looked at.
  expect(getPontajManualRescueProjects(candidates, { ...owner, workerId: ' ' }, scope)).toEqual([]);
});

describe('the decision', () => {
  // Meets no obstacle, so a refusal below comes from what is laid over it. It names no project;
  // the first one found, 'house', would be taken.
  const request: ManualRescueRequest = {
    owner,
    currentOwner: owner,
    currentSessionGeneration: 3,
    readOnly: false,
    hydrated: true,
    active: false,
    platform: 'android',
    config: { canSelfClock: true, allowWorkerOverride: true, mode: 'full_auto' },
    assignmentScope: scope,
    candidates,
  };

  test('allows it for a supervisor to look at', () => {
    expect(resolvePontajManualRescue({ ...request, projectId: 'school' })).toMatchObject({
      allowed: true,
      reason: 'manual_review_required',
      project: { projectId: 'school' },
      options: { manualSource: 'manual_no_gps', supervisorReviewRequired: true, gpsAccuracyAtCheckin: null },
    });
  });

  // Each also has every later obstacle: the first one names the reason.
  const obstacles: [reason: string, change: Partial<ManualRescueRequest>][] = [
    ['assignment_unavailable', { projectId: 'bridge' }],
    ['assignment_unavailable', { currentSessionGeneration: 4 }],
    ['evidence_required', { config: { requirePhoto: true } }],
    ['gps_required', { config: { requirePhoto: true, gpsRequired: true } }],
    ['manual_disabled', { config: { requirePhoto: true, gpsRequired: true, allowWorkerOverride: false } }],
    ['ios_manual_no_gps_unsupported', { platform: 'ios' }],
    ['attendance_unavailable', { active: true }],
    ['read_only', { readOnly: true }],
    ['owner_changed', { currentOwner: { ...owner, workerId: 'ion' } }],
  ];
  test.each(obstacles)('refuses it: %s', (reason, change) => {
    // The table runs from the last obstacle to the first, so the rows above this one are checked
    // after it. For 'gps_required' these are the project 'bridge', generation 4 and the required
    // photo. The row is found by the identity of its change, since 'assignment_unavailable'
    // appears twice.
    const later = obstacles
      .slice(
        0,
        obstacles.findIndex((one) => one[1] === change),
      )
      .map((one) => one[1]);
    const refusal = { allowed: false, reason, project: null, options: null };
    // Object.assign replaces config as a whole, which is why the config rows repeat the settings
    // of the rows above them.
    expect(resolvePontajManualRescue(Object.assign({}, request, ...later, change))).toEqual(refusal);
  });
});

describe('the worker is told why he is not located', () => {
  const config = { privacyPolicy: publishedPolicy([{ from: 1, to: 2 }]) };
  const PUBLISHED = 'Locația se colectează numai în programul autorizat de firmă.';
  const UNCERTAIN = 'Nu putem verifica acum programul publicat. Localizarea automată rămâne oprită.';
  // The reason 'x' is not a pause reason and raises no notice by itself; a case has to bring its
  // own cause. An eligibility given in the state replaces this one whole.
  const pause = (state: Partial<Parameters<typeof resolvePontajPrivacyPause>[0]>) =>
    resolvePontajPrivacyPause({ config, owner, eligibility: { allowed: false, reason: 'x' }, ...state });

  // The first two cases show the notice although the eligibility allows. The unreadable settings
  // have an empty config like the first case, but their error state keeps the worker from being
  // told that his company published nothing.
  test.each([
    [
      'no published hours',
      { config: {}, eligibility: { allowed: true, reason: 'allowed' } },
      'Firma nu a publicat programul.',
    ],
    [
      'a restore that is not finished',
      { blockingReasonCode: 'restore_hold', eligibility: { allowed: true, reason: 'allowed' } },
      'Pontajul rămâne în pauză pe acest telefon până închei recuperarea sau anularea.',
    ],
    [
      'his own stop',
      { eligibility: { allowed: false, reason: 'duty_stopped' } },
      'Ai oprit colectarea locației. Pontajul salvat rămâne păstrat.',
    ],
    ['the end of his hours', { eligibility: { allowed: false, reason: 'outside_authorized_window' } }, PUBLISHED],
    ['the core’s own reason', { blockingReasonCode: 'privacy_sensing_paused' }, PUBLISHED],
    [
      'settings that nobody could read',
      { config: {}, configState: 'error' as const, eligibility: { allowed: false, reason: 'x' } },
      UNCERTAIN,
    ],
    ['old hours', { eligibility: { allowed: false, reason: 'policy_expired' } }, UNCERTAIN],
    [
      'the hours of another',
      { owner: { ...owner, workerId: 'ion' }, eligibility: { allowed: false, reason: 'owner_mismatch' } },
      UNCERTAIN,
    ],
  ])('%s', (_reason, state, body) =>
    expect(pause(state)).toMatchObject({ title: 'Localizare automată în pauză', body }),
  );

  test('and nothing while he is, or for other reasons', () => {
    expect(pause({ eligibility: { allowed: true, reason: 'allowed' } })).toBeNull();
    // The eligibility refuses here too, but this reason is not among those that the notice
    // explains.
    expect(pause({ eligibility: { allowed: false, reason: 'consent_unavailable' } })).toBeNull();
  });
});
