import type { SqliteConnection } from '#platform/sqlite';
import { installKey, OF_INSTALL, type ProjectOwner } from '../scope';

/** The numbering that took the place of a project's first one: local record `cut + n` travels as `baseline + n`. */
export interface SelectedEpoch {
  epoch: string;
  draft_id: string;
  source_cut_sequence: number;
  baseline_sequence: number;
  baseline_pack_id: string;
}

export function readSelectedEpoch(db: SqliteConnection, owner: ProjectOwner): Promise<SelectedEpoch | null> {
  return db.first(`SELECT * FROM recovery_export_epochs_v1 WHERE ${OF_INSTALL}`, installKey(owner));
}

/** Only once the native core has put the new copy in the old one's place. */
export function readActiveEpoch(db: SqliteConnection, owner: ProjectOwner): Promise<SelectedEpoch | null> {
  return db.first(
    `SELECT e.* FROM recovery_export_epochs_v1 e JOIN recovery_rebase_jobs_v1 j
       USING (company_id, worker_id, project_id, install_key_id, draft_id, epoch, source_cut_sequence)
     WHERE ${OF_INSTALL} AND j.phase = 'active'
       AND j.wire_sequence = e.baseline_sequence AND j.previous_pack_id = e.baseline_pack_id`,
    installKey(owner),
  );
}
