/*
 * Derives the month's pay from the payroll section, and again when the language changes, since the
 * result holds text that a memo on payroll alone would leave untranslated.
 */
import { useMemo } from 'react';
import { useMobileCopy } from '@/i18n';
import { deriveMonthPay, type MonthPay } from '@/services/hours/payrollSummary';
import type { PayrollSection } from '@/services/workerSession/mobileSessionBootstrap';

export function useMonthPay(payroll: PayrollSection | null | undefined): MonthPay | null {
  const { locale } = useMobileCopy();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the month's name follows the language
  return useMemo(() => deriveMonthPay(payroll), [payroll, locale]);
}
