/*
 * Builds the runtime's description once, when the module loads. The database name, schema version,
 * command types and default switch come from the constants and type lists, so a change there
 * changes the promise too. Each command type gets the same entry except for its side effect
 * policy: a name that starts with "present_" gets local_transaction, and any other gets
 * idempotency_key_required.
 */
import { MOBILE_AGENT_V1_DB_NAME, MOBILE_AGENT_V1_SCHEMA_VERSION } from './constants';
import { MOBILE_AGENT_V1_COMMAND_TYPES, MOBILE_AGENT_V1_ENABLED_BY_DEFAULT } from './typeLists';

/** What the phone promises the server, which sends only what is named here. */
export const MOBILE_AGENT_V1_CAPABILITY_MANIFEST = {
  runtime: 'mobile_agent_v1',
  runtimeVersion: 1,
  protocolVersion: 2,
  databaseName: MOBILE_AGENT_V1_DB_NAME,
  databaseSchemaVersion: MOBILE_AGENT_V1_SCHEMA_VERSION,
  commands: MOBILE_AGENT_V1_COMMAND_TYPES.map((commandType) => ({
    commandType,
    schemaVersions: [1],
    offlinePersistence: true,
    requiresForeground: false,
    sideEffectPolicy: commandType.startsWith('present_') ? 'local_transaction' : 'idempotency_key_required',
  })),
  clientActions: [
    { actionType: 'worker_reply_v1', offlinePersistence: true, exactlyOnceKey: 'clientMessageId' },
    {
      actionType: 'field_action_v1',
      offlinePersistence: true,
      exactlyOnceKey: 'operationId+idempotencyKey+payloadHash',
    },
  ],
  receipts: ['command_received', 'command_result'],
  cancellation: { tombstones: true, atomicWithPullCursor: true, succeededIsMonotonic: true },
  fieldSubjects: {
    protocolVersion: 1,
    samePullRequest: true,
    atomicSnapshotAndCursor: true,
    independentCursor: true,
    tombstones: true,
  },
  safety: {
    featureEnabledByDefault: MOBILE_AGENT_V1_ENABLED_BY_DEFAULT,
    persistBeforeExecute: true,
    cursorAdvancesAfterPersistence: true,
    leasedExecution: true,
    sessionGenerationIsolation: true,
    deviceTargeting: true,
  },
};

/**
 * Follows the value above, so the two cannot drift apart. Without "as const" the literals widen:
 * runtime is a string and runtimeVersion a number, so the type fixes the shape and not the values.
 */
export type MobileAgentCapabilityManifest = typeof MOBILE_AGENT_V1_CAPABILITY_MANIFEST;
