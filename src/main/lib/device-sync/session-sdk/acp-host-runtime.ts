import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  requireChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord } from '#shared/json.ts';
import { findRuntimeMethod, isAcpMethodAllowed } from './acp-consumers.ts';
import type { OutboundEvent, SessionEventAck } from './api.ts';
import { DesktopSessionSdkError, invalidRequest } from './errors.ts';
import { sessionEventStore } from './event-store.ts';
import { getSessionEventStream } from './event-streams.ts';
import { createIdempotencyStore, IdempotencyManager } from './idempotency.ts';
import { OutboundEventHub, type OutboundSubscription } from './outbound-event-hub.ts';
import { DesktopSessionSdk, type SessionSdkProviders } from './session-sdk.ts';

/** The events on their way to the gateway. While the account's credential recovers, each operation waits. */
export interface OutboundEvents {
  subscribe: (subscription: OutboundSubscription) => AsyncIterableIterator<OutboundEvent>;
  acknowledge: (runtimeId: string, acks: readonly SessionEventAck[]) => Promise<void>;
  /** Returns false if the log of the event was replaced, or if the account has left. */
  isCurrent: (event: Pick<OutboundEvent, 'sessionId' | 'eventStreamId'>) => Promise<boolean>;
}

/** What serves the sessions of the signed-in user. */
export interface RealSessionSdk {
  readonly sdk: DesktopSessionSdk;
  readonly outboundEvents: OutboundEvents;
  readonly scope: LocalIdentityScope;
  /** Fires when the service ends for this user. */
  readonly signal: AbortSignal;
}

let current: (RealSessionSdk & { stop: Dispose }) | undefined;

/** Builds the service for the running operation's account. It replaces the previous one, which then refuses requests. */
export function createRealSessionSdk(
  runtimeId: string,
  providers: SessionSdkProviders,
): RealSessionSdk {
  const scope = requireChatIdentityScope();
  stopRealSessionSdk();
  const log = createCategoryLogger('SessionSdk');
  const controller = new AbortController();
  const { signal } = controller;
  /** Runs `work` as the account, or returns undefined if it has left. */
  const runAsAccount = async <Result>(work: () => Result): Promise<Result | undefined> => {
    try {
      await waitForChatIdentityScope(scope, signal);
      return runWithChatIdentityScope(scope, work);
    } catch (error) {
      if (signal.aborted || error instanceof LocalIdentityError) return undefined;
      throw error;
    }
  };
  const eventHub = new OutboundEventHub({
    listUnacked: async (id, after = 0) =>
      (await runAsAccount(() => sessionEventStore.listUnacked(id, after))) ?? {
        events: [],
        next: after,
      },
  });
  const sdk = new DesktopSessionSdk({
    ...providers,
    runtimeId,
    scope,
    signal,
    eventStore: sessionEventStore,
    eventHub,
    idempotency: new IdempotencyManager({ store: createIdempotencyStore(scope) }),
    log,
  });
  const outboundEvents: OutboundEvents = {
    subscribe: (subscription) => eventHub.subscribe(subscription),
    acknowledge: async (id, acks) => {
      await runAsAccount(() => sessionEventStore.acknowledge(id, acks));
    },
    isCurrent: async ({ sessionId, eventStreamId }) => {
      const stream = await runAsAccount(() => getSessionEventStream(runtimeId, sessionId));
      return stream?.eventStreamId === eventStreamId;
    },
  };
  const stop = (): void => {
    controller.abort();
    eventHub.close();
  };
  current = {
    sdk,
    outboundEvents,
    scope,
    signal,
    stop,
  };
  log.info('Real session sdk constructed', { runtimeId });
  return current;
}

function stopRealSessionSdk(): void {
  current?.stop();
  current = undefined;
}

/** Returns the service of the signed-in user's sessions while other devices can reach it. */
export function peekRealSessionSdk(): RealSessionSdk | undefined {
  return current;
}

export interface AcpHostRuntime {
  readonly runtimeId: string;
  dispose(): void | Promise<void>;
}

type ServeRequest = (method: string, params: unknown) => Promise<unknown>;

interface RuntimeOptions {
  runtimeId: string;
  providers: SessionSdkProviders;
  /** Receives the requests of other devices until disposed. */
  serveRequests: (serve: ServeRequest) => Dispose;
  /** Ends what the providers need. */
  dispose?: () => void | Promise<void>;
}

/** Starts to answer the other devices' requests for the signed-in user's sessions. */
export function createAcpHostRuntime(options: RuntimeOptions): AcpHostRuntime {
  const { runtimeId, providers, serveRequests, dispose } = options;
  const real = createRealSessionSdk(runtimeId, providers);
  const stopServing = serveRequests((method, params) =>
    handleHostRequest(real.sdk, method, params),
  );
  return {
    runtimeId,
    dispose: async () => {
      stopServing();
      try {
        // What ends may still publish its last events.
        await dispose?.();
      } finally {
        if (current === real) stopRealSessionSdk();
      }
    },
  };
}

/** Carries out an operation that another device has named. */
async function handleHostRequest(
  sdk: DesktopSessionSdk,
  method: string,
  params: unknown,
): Promise<unknown> {
  const operation = findRuntimeMethod(method);
  if (!operation) throw unsupported('the operation is not available to other devices');
  if (!isRecord(params)) throw invalidRequest('the request must be an object');
  const message = operation === 'dispatchAcp' ? params.jsonRpcMessage : undefined;
  // Answers have no method. The dispatcher knows what they belong to.
  const acpMethod = isRecord(message) ? message.method : undefined;
  if (acpMethod !== undefined && !isAcpMethodAllowed(acpMethod)) {
    throw unsupported('the message is not available to other devices');
  }
  // Each operation checks its request itself.
  const run = sdk[operation].bind(sdk) as (request: unknown) => Promise<unknown>;
  return run(params);
}

function unsupported(message: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError('UNIMPLEMENTED', 'UNSUPPORTED_OPERATION', message);
}
