import { PartnerRegistry } from '@/utils/partners';

/** The service that this one leans on, handed over at the start of the application. */
export interface StateRecoveryPartners {
  offlineSyncService: {
    isWorkerCheckedIn(workerId: string): Promise<boolean>;
    updateLocalTimeEntry(entryId: string, checkOut: number, location?: string, notes?: string): Promise<unknown>;
    createRecoveredEntry(entry: RecoveredEntry): Promise<string>;
    sync(): Promise<unknown>;
  };
}

export interface RecoveredEntry {
  workerId: string;
  projectId: string;
  /** Romania day, "YYYY-MM-DD". */
  date: string;
  checkIn: number;
  checkOut: number;
  hoursWorked: number;
  /** "latitude,longitude" */
  location: string;
  notes: string;
  source: string;
}

const partners = new PartnerRegistry<StateRecoveryPartners>();

export const { register: registerStateRecoveryPartners } = partners;

export const syncEngine = () => partners.get('offlineSyncService');
