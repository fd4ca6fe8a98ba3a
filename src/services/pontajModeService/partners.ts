interface DisplayLocation {
  coords: { latitude: number; longitude: number; accuracy: number | null };
}

/** The services that this one leans on. Each registers itself when it is created. */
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
  /** The position that the native core lets the worker see. */
  nativeAttendanceDisplay: {
    getNativeAttendanceDisplayLocation(filter: { workerId?: string | null }): Promise<DisplayLocation | null>;
  };
}

const partners: Partial<PontajModePartners> = {};

export function registerPontajModePartners(services: Partial<PontajModePartners>): void {
  Object.assign(partners, services);
}

export function pontajModePartner<Name extends keyof PontajModePartners>(name: Name): PontajModePartners[Name] {
  const partner = partners[name];
  if (!partner) throw new Error(`pontaj_mode_partner_missing_${name}`);
  return partner;
}
