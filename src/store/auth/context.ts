import type { PartnerRegistry } from '@/utils/partners';
import type { SessionCommits } from './commits';
import type { ConsentRecords } from './consentRecords';
import type { SessionPartners } from './partners';
import type { AuthFields, AuthState } from './types';

/** What the actions of one store share. */
export interface AuthContext {
  getState(): AuthState;
  setState(patch: Partial<AuthFields>): void;
  /** Where the server's HTTP actions answer. */
  httpUrl: string;
  commits: SessionCommits;
  consent: ConsentRecords;
  partners: PartnerRegistry<SessionPartners>;
}
