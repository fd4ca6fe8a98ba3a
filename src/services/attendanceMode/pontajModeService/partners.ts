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

let partners: PontajModePartners | null = null;

export function registerPontajModePartners(services: PontajModePartners): void {
  partners = services;
}

export function localTimeEntries(): PontajModePartners['offlineSyncService'] {
  if (!partners) throw new Error('pontaj_local_time_entries_unavailable');
  return partners.offlineSyncService;
}
