/**
 * Columns added to older files cannot be declared required, so triggers refuse rows without a company. They exist beside
 * the column checks of a new file and speak first, so that every file gives the same error.
 */
export function companyTriggerStatements(table: string): string[] {
  const refuse = `WHEN NEW.company_id IS NULL OR length(trim(NEW.company_id)) = 0
BEGIN
  SELECT RAISE(ABORT, 'company_id_required:${table}');
END`;
  return [
    `CREATE TRIGGER IF NOT EXISTS trg_${table}_company_insert BEFORE INSERT ON ${table}
${refuse}`,
    `CREATE TRIGGER IF NOT EXISTS trg_${table}_company_update BEFORE UPDATE OF company_id ON ${table}
${refuse}`,
  ];
}
