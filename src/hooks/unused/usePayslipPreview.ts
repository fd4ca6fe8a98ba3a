/*
 * Derives a payslip preview from the payroll part of the session bootstrap.
 */
import { useMemo } from 'react';
import { derivePayslipPreview, type PayslipPreview } from '@/services/hours/payrollSummary';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';

export function usePayslipPreview(): { payslip: PayslipPreview | null; isLoading: boolean } {
  const { payroll, isLoading, error } = useMobileSessionBootstrap({ recentEntryLimit: 5, projectLimit: 10 });
  const payslip = useMemo(() => derivePayslipPreview(payroll), [payroll]);
  // Loading is reported only while there is nothing else to show: an error or a payslip ends it.
  return { payslip, isLoading: isLoading && !error && !payslip };
}
