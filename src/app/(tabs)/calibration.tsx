import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function CalibrationScreen() {
  return <NotAvailableYet title="Calibrare" />;
}
