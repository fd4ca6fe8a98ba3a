import { ConvexClient } from 'convex/browser';
import { makeFunctionReference } from 'convex/server';
import type { Value } from 'convex/values';
import { webSocket } from '#platform/webSocket';
import { resolveConvexUrl } from '@/config/convexRuntime';
import { redactSecretsDeep } from '@/config/redaction';

export type BackendArguments = Record<string, unknown>;

export interface BackendWatch<Answer> {
  /** The latest answer, undefined while none has arrived. Throws the backend's error when the query failed. */
  localQueryResult(): Answer | undefined;
  /** Keeps the query live until the returned function is called; tells of every new answer or failure. */
  onUpdate(listener: () => void): () => void;
}

/**
 * Functions are named "namespace:function". Calls reject with the backend's error, its `data` included. Without a
 * connection they do not reject: they wait and are sent later, also after a time limit of the caller has passed.
 */
export interface BackendClient {
  query<Answer = unknown>(name: string, args?: BackendArguments): Promise<Answer>;
  mutation<Answer = unknown>(name: string, args?: BackendArguments): Promise<Answer>;
  action<Answer = unknown>(name: string, args?: BackendArguments): Promise<Answer>;
  watchQuery<Answer = unknown>(name: string, args?: BackendArguments): BackendWatch<Answer>;
  isConnected(): boolean;
  /** Answers its stop. The listener may also hear of a change that leaves `isConnected` as it was. */
  onConnectionChange(listener: () => void): () => void;
}

/** Connects at the first call, so that loading this module never fails for want of an address. */
export function createBackendClient(connect: () => ConvexClient): BackendClient {
  let connected: ConvexClient | null = null;
  const client = () => {
    connected ??= connect();
    return connected;
  };
  return {
    query: async (name, args = {}) => client().query(makeFunctionReference<'query'>(name), args),
    mutation: async (name, args = {}) => client().mutation(makeFunctionReference<'mutation'>(name), args),
    action: async (name, args = {}) => client().action(makeFunctionReference<'action'>(name), args),
    watchQuery: <Answer>(name: string, args: BackendArguments = {}) => ({
      localQueryResult: () =>
        client().client.localQueryResult(name, args as Record<string, Value>) as Answer | undefined,
      onUpdate: (listener) => client().onUpdate(makeFunctionReference<'query'>(name), args, listener, listener),
    }),
    isConnected: () => client().connectionState().isWebSocketConnected,
    onConnectionChange: (listener) => client().subscribeToConnectionState(() => listener()),
  };
}

/** The backend's refusals may repeat what it was asked with, the session token included. */
const logger = {
  logVerbose() {},
  log: (...parts: unknown[]) => console.log(...redactSecretsDeep(parts)),
  warn: (...parts: unknown[]) => console.warn(...redactSecretsDeep(parts)),
  error: (...parts: unknown[]) => console.error(...redactSecretsDeep(parts)),
};

export const connectToBackend = (address: string) =>
  new ConvexClient(address, {
    webSocketConstructor: webSocket,
    // Unsent work waits on the phone: nobody needs to be warned before a page closes.
    unsavedChangesWarning: false,
    logger,
  });

export const convex = createBackendClient(() => connectToBackend(resolveConvexUrl().convexUrl));

export { convex as convexClient };
export default convex;
