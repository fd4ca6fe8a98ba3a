/** One encrypted local database: its file, and where the secure store keeps its key. */
export interface EncryptedDatabaseProfile {
  databaseName: string;
  keyAlias: string;
  keychainService: string;
  /** The database's name in messages. */
  displayName: string;
}

export const MOBILE_AGENT_ENCRYPTION_PROFILE: EncryptedDatabaseProfile = {
  databaseName: 'mobile_agent_v1.db',
  keyAlias: 'kestrane.mobile_agent_db_key.v1',
  keychainService: 'kestrane.mobile_agent.db.v1',
  displayName: 'Mobile Agent',
};
