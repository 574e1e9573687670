import {
  type EngineEvent,
  type EngineEventScope,
  ROOT_ENGINE_EVENT_SCOPE,
} from '#main/lib/agent-engines/events/engine-event.ts';

const requiredIds = ['runtimeEpochId', 'hostSessionId', 'harnessId', 'harnessSessionId'] as const;

export type RuntimeScope = Record<(typeof requiredIds)[number], string>;
type EventSource = 'harness' | 'host';

/** An engine event with its place in the life of one runtime. */
export interface RuntimeEventEnvelope extends RuntimeScope {
  schemaVersion: 1;
  eventId: string;
  turnId?: string;
  sequence: number;
  occurredAt: number;
  source: EventSource;
  scope: EngineEventScope;
  event: EngineEvent;
}

/** Numbers the events of one runtime epoch. */
export class RuntimeEventEnvelopeSequencer {
  #epochId: string | undefined;
  #sequence = 0;

  /** Throws for a blank id, or for an epoch other than that of the first event. */
  wrap(
    context: RuntimeScope & { turnId?: string; scope?: EngineEventScope },
    event: EngineEvent,
    source: EventSource = event.type === 'RunError' ? 'host' : 'harness',
  ): RuntimeEventEnvelope {
    const { turnId, scope = ROOT_ENGINE_EVENT_SCOPE, ...ids } = context;
    for (const field of turnId === undefined ? requiredIds : [...requiredIds, 'turnId' as const]) {
      if (!context[field]?.trim()) throw new TypeError(`runtime event ${field} is not a valid id`);
    }
    this.#epochId ??= ids.runtimeEpochId;
    if (this.#epochId !== ids.runtimeEpochId) {
      throw new Error(`runtime event epoch changed from ${this.#epochId} to ${ids.runtimeEpochId}`);
    }
    const sequence = ++this.#sequence;
    return {
      schemaVersion: 1,
      eventId: `${this.#epochId}:${sequence}`,
      ...ids,
      ...(turnId !== undefined && { turnId }),
      sequence,
      occurredAt: event.timestamp,
      source,
      scope,
      event,
    };
  }
}
