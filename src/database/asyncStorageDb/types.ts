import type { RawRetentionEnvelope } from '@/utils/rawRetention';

export type Flag = 0 | 1;

/** A record that gets its id when it is stored. */
export type Unsaved<Row extends { id: unknown }> = Omit<Row, 'id'> & { id?: Row['id'] };

/** Times are epoch milliseconds everywhere. */
export interface OfflineProject {
  /** The server's id; a local one while the server has none. */
  id: string;
  convex_id?: string | null;
  company_id: string;
  name: string;
  client_name?: string | null;
  address?: string | null;
  status?: string | null;
  progress?: number;
  budget?: number | null;
  spent?: number | null;
  geofence_enabled?: Flag;
  location_lat?: number | null;
  location_lng?: number | null;
  /** Metres. */
  location_radius?: number | null;
  location_geofenceType?: string | null;
  /** JSON texts, as the server gives them. */
  location_polygon?: string | null;
  location_wakeCircle?: string | null;
  synced?: Flag;
  updated_at?: number;
}

export interface OfflineWorker {
  id: string;
  convex_id?: string | null;
  company_id: string;
  name: string;
  role?: string | null;
  phone?: string | null;
  hourly_rate?: number | null;
  is_active?: Flag;
  synced?: Flag;
  updated_at?: number;
}

export interface OfflineTimeEntry {
  /** A local id, or the server's for an entry that came from there. */
  id: string;
  /** The server's id once it is known; "unknown" and "duplicate" stand for none that can be used. */
  convex_id?: string | null;
  company_id: string;
  worker_id: string;
  project_id: string;
  /** The start of the entry's day. */
  date: number;
  check_in: number;
  /** Missing while the entry is open. */
  check_out?: number | null;
  hours_worked?: number | null;
  /** The server's, on entries that came from there. */
  operational_state?: string | null;
  /** "latitude,longitude", or a JSON text with both. */
  location?: string | null;
  location_check_out?: string | null;
  notes?: string | null;
  source?: string;
  status?: string;
  /** 1 once the server holds the entry as it stands here. */
  synced: Flag;
  created_at: number;
  idempotency_key?: string;
  operation_id?: string;
  /** Under this name the server knows the check-out again, whichever way it comes. */
  checkout_operation_id?: string;
  /** 1 on a visit that was written as a whole after a crash. */
  recovered?: Flag;
}

export interface OfflineDailyLog {
  id: string;
  convex_id?: string | null;
  project_id: string;
  date: number;
  [field: string]: unknown;
}

export interface SyncQueueItem {
  id: number;
  operation: string;
  table_name: string;
  record_id: string;
  /** The record as JSON text. */
  data: string;
  status: 'pending' | 'processing' | 'failed';
  /** Failed attempts. */
  retries: number;
  last_error: string | null;
  /** Whether the server can never take it. Unknown of rows that earlier versions failed to send. */
  is_refused?: boolean;
  created_at: number;
  last_attempt: number | null;
}

/** Where the phone was and how its worker moved. Only samples taken with a retention envelope carry its fields. */
export interface LocationSample extends Partial<RawRetentionEnvelope> {
  id: string;
  /** Two samples of one key are the same sample. */
  sample_key?: string;
  company_id: string;
  worker_id: string;
  project_id?: string | null;
  time_entry_id?: string | null;
  session_id?: string | null;
  operation_id?: string | null;
  timestamp: number;
  latitude?: number | null;
  longitude?: number | null;
  /** Metres. */
  accuracy?: number | null;
  altitude?: number | null;
  /** Metres a second. */
  speed?: number | null;
  heading?: number | null;
  activity_type?: string | null;
  activity_confidence?: number | null;
  activity_intensity?: string | null;
  steps_since_last?: number | null;
  cumulative_steps?: number | null;
  floors_climbed?: number | null;
  pressure_hpa?: number | null;
  provider?: string | null;
  classification_source?: string | null;
  /** Age of the sensor reading. */
  sensor_fresh_ms?: number | null;
  is_mocked?: Flag;
  /** JSON text. */
  motion_metrics?: string | null;
  origin?: string | null;
  /** The older name of `synced_location`. */
  synced?: Flag;
  synced_location?: Flag;
  synced_activity?: Flag;
  /** 1 on a copy that the database still lacks. */
  pending_sqlite_backfill?: Flag;
  created_at?: number;
  updated_at?: number;
  rawLocationCapturedAtUtc?: number | null;
}

export type NewLocationSample = Omit<LocationSample, 'id'>;

/** What is left of the unsent work when the key-value store does not answer; "critical_backup.json". */
export interface CriticalDataBackup {
  version: 1;
  timestamp: number;
  timeEntries: OfflineTimeEntry[];
  syncQueue: SyncQueueItem[];
}

export interface PurgedLegacyRows {
  workerIds: string[];
  timeEntryRowsDeleted: number;
  syncQueueRowsDeleted: number;
  locationSampleRowsDeleted: number;
}

export interface SyncQueueCount {
  pending: number;
  failed: number;
  highRetry: number;
}
