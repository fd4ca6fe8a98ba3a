import type { SqliteConnection } from '#platform/sqlite';
import type { MobileAgentScope } from '../../types';

/** What every entry of one page is stored with. */
export interface PageIntake {
  db: SqliteConnection;
  scope: MobileAgentScope;
  receivedAt: number;
  /** The page ends where the phone already stands, so it can bring nothing new. */
  isReplay: boolean;
}

export type IntakeOutcome = 'inserted' | 'duplicate';
