import { prepareSessionForMirrors, syncLocalMirrors } from './mirrors';
import { clearStaleNativeProjection } from './nativeCommands';
import { readPointerSession } from './pointer';
import { resolve } from './resolve';
import { sessionsMatch } from './sessions';

export type {
  ServerBootstrapDecision,
  SessionAuthorityConflict,
  SessionAuthorityOptions,
  SessionAuthorityResolution,
  SessionAuthoritySource,
} from './resolve';
export { type ServerOpenEntry, sessionsMatch } from './sessions';

/** Decides which open visit is the worker's, and keeps the pointer and the native core in line with that. */
export const sessionAuthorityResolver = {
  resolve,
  syncLocalMirrors,
  prepareSessionForMirrors,
  clearStaleNativeProjection,
  readPointerSession,
  sessionsMatch,
};
