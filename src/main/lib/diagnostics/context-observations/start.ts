import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { readSubChatContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import {
  getActiveTrackingTransport,
  type TrackingEvent,
  type TrackingTransport,
} from '#main/lib/observability/tracking-transport.ts';
import { getTrackingUserAttributes } from '#main/lib/observability/tracking-user.ts';
import {
  agentTraceService,
  type TurnReference,
} from '#main/lib/observability/traces/agent-trace-service.ts';
import type { AgentTurnTrace } from '#main/lib/observability/traces/trace-runtime.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  type ContextReceiptObservationTurn,
  type ObservationBackend,
  registerObservationTurn,
} from './observation-turn.ts';

interface ObservationSender {
  /** Set if the transport repeats a failed delivery itself. */
  retries: boolean;
  send: (
    transport: TrackingTransport,
    event: TrackingEvent,
    isCurrent: () => boolean,
  ) => Promise<boolean>;
}

const sendNow: ObservationSender['send'] = (transport, event, isCurrent) =>
  transport.trackImmediate(event, isCurrent);

/** The transports that take observations. */
const observationSenders: Partial<Record<string, ObservationSender>> = {
  tallyo: { retries: false, send: sendNow },
  standardComposite: { retries: true, send: sendNow },
};

/** Returns the way to analytics for the user who is signed in now, or undefined if nobody takes observations. */
export function captureObservationBackend(
  isCurrent: () => boolean,
): ObservationBackend | undefined {
  try {
    const transport = getActiveTrackingTransport();
    const sender = observationSenders[transport.id];
    if (!sender) return undefined;
    const describeOwner = (): string =>
      JSON.stringify([
        transport.scopeKey?.(),
        getTrackingUserAttributes().user_id,
        getAuthManagerV2().getUser()?.orgId,
      ]);
    const owner = describeOwner();
    const current = (): boolean =>
      isCurrent() && getActiveTrackingTransport() === transport && describeOwner() === owner;
    return {
      current,
      retry: sender.retries,
      send: async (event) => current() && sender.send(transport, event, current),
    };
  } catch {
    return undefined;
  }
}

export const startContextObservations = (): Dispose =>
  observeContexts({ extensions: getChatSessions().extensions, traces: agentTraceService });

interface Deps {
  extensions: Pick<TurnExtensions, 'scopes' | 'consumers'>;
  traces: {
    findTrace: (turn: TurnReference) => Pick<AgentTurnTrace, 'record'> | undefined;
  };
}

/** Observes the turns whose measurements somebody takes: a trace collector or analytics. */
export function observeContexts({ extensions, traces }: Deps): Dispose {
  const observed = new Map<string, ContextReceiptObservationTurn>();
  const registrations = [
    extensions.scopes.register((turn) => {
      const { subChatId, hostTurnId: turnId, ownerRunId: runId = turnId, signal } = turn;
      let hasEnded = false;
      const current = (): boolean => !hasEnded && !signal.aborted;
      const backend = captureObservationBackend(() => !signal.aborted);
      const trace = traces.findTrace({ conversationId: subChatId, turnId });
      if (!backend && !trace) return () => {};
      const observation = registerObservationTurn({
        sessionId: subChatId,
        subChatId,
        turnId,
        runId,
        current,
        backend,
        getEngine: () => turn.route?.harness,
        readContextUsage: () => readSubChatContextUsageSnapshot(subChatId),
        record: (name, attributes) => trace?.record({ name, result: 'succeeded', attributes }),
      });
      if (observation) observed.set(turnId, observation);
      return () => {
        hasEnded = true;
        observed.delete(turnId);
        observation?.finish();
      };
    }),
    extensions.consumers.register({
      onEvent: ({ hostTurnId }, event) => observed.get(hostTurnId)?.observe(event),
    }),
  ];
  return () => disposeAll(registrations);
}
