type IssueCode =
  | 'native_receipt_needs_review'
  | 'native_materialization_metadata_missing'
  | 'native_capture_invalid'
  | 'native_linkage_invalid'
  | 'native_linkage_conflict'
  | 'native_linkage_missing'
  | 'native_linkage_ambiguous'
  | 'native_operation_already_present'
  | 'native_origin_operation_missing'
  | 'native_interruption_dependency_missing'
  | 'native_interruption_dependency_conflict'
  | 'native_interruption_revision_conflict'
  | 'native_original_generation_mismatch'
  | 'native_prior_visit_unresolved'
  | 'native_visit_already_closed';

/** Why one record of the native core cannot become a fact of the ledger. All other records go on. */
export class NativeMaterializationIssue extends Error {
  constructor(
    readonly code: IssueCode,
    /** What it lacks may still come with another record. */
    readonly deferred: boolean,
  ) {
    super(code);
  }
}

export function demandOrIssue(condition: unknown, code: IssueCode): asserts condition {
  if (!condition) throw new NativeMaterializationIssue(code, false);
}

export function demandOrDefer(condition: unknown, code: IssueCode): asserts condition {
  if (!condition) throw new NativeMaterializationIssue(code, true);
}
