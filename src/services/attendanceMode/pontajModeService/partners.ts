import { PartnerRegistry } from '@/utils/partners';

/** The service that this one leans on, handed over at the start of the application. */
export interface PontajModePartners {
  /** Keeps time entries on the phone itself, where no native core decides attendance. */
  offlineSyncService: {
    createLocalTimeEntry(
      workerId: string,
      projectId: string,
      location?: string | null,
      notes?: string | null,
    ): Promise<string>;
    updateLocalTimeEntry(
      entryId: string,
      checkOut: number,
      location?: string | null,
      notes?: string | null,
    ): Promise<unknown>;
  };
}

const partners = new PartnerRegistry<PontajModePartners>();

export const { register: registerPontajModePartners } = partners;

export const localTimeEntries = () => partners.get('offlineSyncService');
