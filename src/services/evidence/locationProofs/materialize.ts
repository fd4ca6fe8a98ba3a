/*
 * Reads pages of GPS proofs from the native core, has a keeper store the sound ones, and tells the
 * core which of them it may forget. Each page goes through the same order: read, validate, store,
 * acknowledge, and only then move the cursor. The owner and the store are checked again between
 * these steps, because each of them waits and either may change meanwhile. The cursor lives on the
 * engine, so a later pass can go on where this one stopped.
 */
import type { NativeLocationProofRow } from '@/database/offlineV2/nativeLocationProof';
import { canReadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import {
  ensureAttendanceCaptureHistory,
  getAttendanceCaptureEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { type CompleteSession, captureCompleteSession, isSameSignIn } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { failureText, passResult } from '../failures';
import { isOnEarth } from '../gpsArchive/protocol';
import { cleanText } from '../values';
import { type ProofPage, readPageAfter, readPlainPage, readResumedPage } from './queue';

type Proof = NativeLocationProofRow;

/** Where proofs are kept. */
export interface ProofKeeper {
  /** Also from a core that lists everybody's proofs. */
  needsOwner: boolean;
  /** Throws when the store is no longer the one to write to. */
  assertUsable?(): void;
  /** Resolves only when the proof would survive a kill. Called for a whole page at once. */
  keep(proof: Proof, companyId: string, assertCurrent: () => void): Promise<void>;
}

interface Run {
  keeper: ProofKeeper;
  auth: CompleteSession | null;
  signedInCompanyId: string | null;
  check(): void;
  errors: string[];
}

/**
 * With 500 rows to a page, one pass handles at most 2000 proofs; the rest waits for the next pass.
 */
const MOST_PAGES = 4;

/**
 * Proofs may carry the company under either spelling; the first one that holds text wins.
 */
const companyOf = (proof: Proof) => cleanText(proof.companyId) ?? cleanText(proof.company_id);

function captureOf(proof: Proof, companyId = companyOf(proof)) {
  const [workerId, projectId] = [proof.workerId, proof.projectId].map(cleanText);
  return { companyId, workerId, projectId, at: Number(proof.recordedAt) };
}

/** Moves the core's proofs into the phone's samples. Rejects when the core breaks its protocol or the owner changes. */
export async function materializeProofs(engine: OfflineSyncService, keeper: ProofKeeper): Promise<SidecarResult> {
  const core = resolveAttendanceCore();
  // A core that lacks either method has nothing to offer, which is a plain zero and not an error.
  if (!core?.listPendingLocationProofSamples || !core.ackLocationProofSamples) return { synced: 0 };
  const form = attendanceCoreModule.locationProofCursorVersion;
  // Every cursor form but 0 asks the core by company, worker and session, so it cannot do without
  // a complete session, whatever the keeper needs.
  const needsOwner = form !== 0 || keeper.needsOwner;
  const auth = needsOwner ? captureCompleteSession() : null;
  if (needsOwner && !auth) return passResult(0, 'Native GPS proof owner unavailable');
  // A cursor belongs to one sign-in. Under another one the scan starts from the beginning.
  if (!isSameSignIn(engine.nativeLocationProofScan?.auth, auth)) engine.nativeLocationProofScan = null;

  // The scan is dropped before throwing, so that no later pass goes on from the cursor of an owner
  // who has left.
  const check = () => {
    if (auth && !auth.isCurrent()) {
      engine.nativeLocationProofScan = null;
      throw new Error('native_location_proof_auth_scope_changed');
    }
    keeper.assertUsable?.();
  };
  const readPage = () => {
    if (!auth || form === 0) return readPlainPage();
    return form === 2 ? readResumedPage(auth) : readPageAfter(auth, engine.nativeLocationProofScan?.cursor ?? null);
  };
  const run: Run = { keeper, auth, signedInCompanyId: engine.getAuthenticatedCompanyId(), check, errors: [] };

  let synced = 0;
  for (let pages = 0; pages < MOST_PAGES; pages += 1) {
    check();
    const page = await readPage();
    check();
    const { storedIds, isComplete } = await keepPage(run, page);
    synced += storedIds.length;
    check();
    // This also runs for an incomplete page: the page decides whether the stored part may leave
    // the core already or has to wait for the rest.
    await page.acknowledge(storedIds, isComplete);
    check();
    // The cursor stays where it was, so the next pass reads this page again and the failed rows
    // get another try.
    if (!isComplete) break;
    // At the end of the queue the scan is cleared, and the next pass starts over. That brings back
    // rows which were passed over and are still in the core.
    if (auth) engine.nativeLocationProofScan = page.hasMore ? { auth, cursor: page.nextCursor } : null;
    if (!page.hasMore) break;
  }
  return passResult(synced, run.errors[0]);
}

/** A row that is unsound will never be stored: it is reported and passed over, or it would hold the queue for good. */
async function keepPage({ keeper, auth, signedInCompanyId, check, errors }: Run, { rows }: ProofPage) {
  // Eligibility is asked below without waiting, so the capture history for the whole page has to
  // be there first.
  await ensureAttendanceCaptureHistory(rows.map((proof) => captureOf(proof)));
  const sound: [proof: Proof, companyId: string][] = [];
  for (const proof of rows) {
    check();
    // A single foreign row rejects the entire page before anything of it is stored or
    // acknowledged.
    if (auth && (companyOf(proof) !== auth.companyId || cleanText(proof.workerId) !== auth.workerId)) {
      throw new Error('native_location_proof_row_scope_changed');
    }
    // Such a row is passed over without an error, and as its id is not reported as stored, it is
    // not acknowledged either.
    if (!canReadRawEvidence(proof)) continue;
    const companyId = companyOf(proof) ?? signedInCompanyId;
    // With company A signed in, a proof of company B is refused. With no signed-in company, the
    // proof's own company is accepted as it stands.
    if (!companyId || companyId !== (signedInCompanyId ?? companyId) || !isSound(proof)) {
      errors.push('Native GPS proof row failed local validation');
      continue;
    }
    // A capture that is not allowed is no error and does not make the page incomplete; it merely
    // stays unacknowledged.
    if (getAttendanceCaptureEligibility(captureOf(proof, companyId)).allowed) sound.push([proof, companyId]);
  }

  // One rejected write must not hide the outcome of the others. The results keep the order of the
  // sound rows, which is how ids are matched to them below.
  const kept = await Promise.allSettled(sound.map(([proof, companyId]) => keeper.keep(proof, companyId, check)));
  check();
  const failures = kept.flatMap((one) => (one.status === 'rejected' ? [one.reason as unknown] : []));
  errors.push(...failures.map((error) => failureText(error, 'Native GPS proof materialization failed')));
  // If one of three writes fails with "full", two ids are returned and the page is incomplete. An
  // invalid identity would fail again each time, so it does not hold the page back. A page without
  // any failure is complete, even if none of its rows was sound.
  return {
    storedIds: sound.flatMap(([{ sampleId }], index) =>
      kept[index]!.status === 'fulfilled' ? [cleanText(sampleId)!] : [],
    ),
    isComplete: failures.every((error) => errorText(error) === 'native_location_proof_identity_invalid'),
  };
}

function isSound(proof: Proof): boolean {
  // A missing coordinate must not become 0.
  const [at, latitude, longitude] = [proof.recordedAt, proof.latitude, proof.longitude].map((value) =>
    Number(value ?? Number.NaN),
  );
  // All three names must hold text, since the id becomes the sample's key and the acknowledgement
  // refers to it.
  const isNamed = [proof.sampleId, proof.workerId, proof.projectId].every(cleanText);
  return isNamed && Number.isFinite(at) && at > 0 && isOnEarth(latitude, longitude);
}
