import { isDeepStrictEqual } from 'node:util';
import {
  agentResponseIncompleteReasons,
  isAgentResponseEvent,
  type PreviewAgentEvent,
  type ReplayableAgentEvent,
} from '#shared/apps/agents/response-events.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { CodedError } from '#shared/errors.ts';
import type { PreviewRunEvent, ReliableRunEvent, RunEventType } from '../owner/agent-run.ts';
import { type AgentResponse, agentResponseSchema } from '../response-model.ts';

type EventContent = Pick<ReplayableAgentEvent, 'type' | 'payload'>;

/** What an event of a run changes in its response. */
export interface ProjectedRunEvent {
  readonly response: AgentResponse;
  readonly events: readonly ReplayableAgentEvent[];
  readonly forkCheckpoint?: unknown;
}

/** Returns the response after the event, and the events that its readers get. */
export function projectRunEvent(
  response: AgentResponse,
  event: ReliableRunEvent,
): ProjectedRunEvent {
  const { change, published = publish(event) } = applyRunEvent(response, event);
  const sequenceNumber = response.latestSequenceNumber + (published ? 1 : 0);
  const events = published
    ? [
        {
          delivery: 'replayable',
          responseId: response.id,
          sequenceNumber,
          createdAt: event.occurredAt,
          ...published,
        } as const,
      ]
    : [];
  const next = { ...response, ...change, latestSequenceNumber: sequenceNumber };
  // An interaction ends with the state that waits for it.
  if (next.status !== 'waiting_interaction') delete next.pendingInteraction;
  return {
    response: next,
    events,
    ...(event.type === 'run.completed' && { forkCheckpoint: event.payload.forkCheckpoint }),
  };
}

/** Returns the event under the name that it has in the events of a response. */
function publish({ type, payload }: ReliableRunEvent): EventContent {
  return { type: type.replace('run.', 'response.') as EventContent['type'], payload };
}

interface Change {
  readonly change?: Partial<AgentResponse>;
  /** Replaces the event with the name and the payload of the run's. Null publishes nothing. */
  readonly published?: EventContent | null;
}

function applyRunEvent(response: AgentResponse, event: ReliableRunEvent): Change {
  const { status } = response;
  switch (event.type) {
    case 'run.started': {
      const startedAt = response.startedAt ?? event.payload.startedAt;
      return {
        change: { startedAt, ...(status === 'queued' && { status: 'in_progress' }) },
        published: null,
      };
    }
    case 'run.input_submitted': {
      const isSame = isDeepStrictEqual(response.input, event.payload.input);
      return { change: isSame ? {} : { input: [...event.payload.input] } };
    }
    case 'run.output_item.done':
      return { change: { output: [...event.payload.output] } };
    case 'run.interaction.required':
      if (status === 'cancelling') return {};
      return {
        change: {
          status: 'waiting_interaction',
          pendingInteraction: event.payload.interaction as never,
        },
      };
    case 'run.interaction.resolved': {
      const isPending = response.pendingInteraction?.id === event.payload.interactionId;
      return { change: isPending ? { status: 'in_progress' } : {} };
    }
    case 'run.cancel_requested':
      return { change: { status: 'cancelling' } };
    case 'run.completed':
      return end('completed', event.payload.completedAt, {});
    case 'run.cancelled':
      return end('cancelled', event.payload.completedAt, {});
    case 'run.incomplete': {
      const known = agentResponseIncompleteReasons.find((one) => one === event.payload.reason);
      const incompleteDetails = { reason: known ?? 'runtime_limit' } as const;
      return end('incomplete', event.payload.completedAt, { incompleteDetails });
    }
    case 'run.failed': {
      const { completedAt, error } = event.payload;
      return end('failed', completedAt, { error });
    }
    case 'run.output_text.done':
    case 'run.tool_call.started':
    case 'run.tool_call.completed':
    case 'run.tool_call.failed':
    case 'run.connector.failed':
      return {};
  }
}

/** The event that ends a response has the details as its payload. */
function end(
  status: 'completed' | 'cancelled' | 'incomplete' | 'failed',
  completedAt: string,
  details: Pick<AgentResponse, 'error' | 'incompleteDetails'>,
): Change {
  return {
    change: { status, completedAt, ...details },
    published: { type: `response.${status}`, payload: details },
  };
}

/** Returns the part of a text that the agent is writing as the readers of its response get it. */
export function toPreviewEvent(
  { ownerRunId: responseId, type, payload }: PreviewRunEvent,
  position: { readonly streamId: string; readonly offset: number },
  time: Date,
): PreviewAgentEvent {
  const createdAt = time.toISOString();
  return {
    delivery: 'preview',
    responseId,
    ...position,
    createdAt,
    type: `response.${type}`,
    payload,
  };
}

const hostPrefix = 'host:';

export function isHostRunEvent({ sourceEventId }: ReliableRunEvent): boolean {
  return sourceEventId.startsWith(hostPrefix);
}

/** Returns an event that the host reports itself, in place of the owner of runs. */
export function createHostRunEvent<Type extends RunEventType>(
  ownerRunId: string,
  type: Type,
  payload: ReliableRunEvent<Type>['payload'],
  occurredAt: string,
): ReliableRunEvent {
  const sourceEventId = `${hostPrefix}${type}`;
  const envelope = { delivery: 'reliable', ownerRunId, sourceEventId, ownerRevision: 1 };
  return { ...envelope, occurredAt, type, payload } as unknown as ReliableRunEvent;
}

/** Thrown for what the owner of a run reports in a form that nobody could read. */
export class InvalidRunEventError extends CodedError {
  constructor(message: string) {
    super('INTERNAL_ERROR', { message });
  }
}

/** Throws unless the response can be stored with its new events, after the given one. */
export function assertProjectedRunEvent(
  { response, events }: ProjectedRunEvent,
  { latestSequenceNumber: expected, input }: AgentResponse,
): void {
  // An input can hold whole files, so that it is checked only when it changes.
  const changed = response.input === input ? { ...response, input: [] } : response;
  const isResponseValid =
    agentResponseSchema.safeParse(changed).success &&
    response.latestSequenceNumber === expected + events.length;
  if (!isResponseValid) throw new InvalidRunEventError('Invalid Agent Response projected batch');
  const areEventsValid = events.every(
    (event, index) =>
      event.responseId === response.id &&
      event.sequenceNumber === expected + index + 1 &&
      isAgentResponseEvent(JSON.parse(JSON.stringify(event)), NUVIKWORK_RUNTIME_VERSION),
  );
  if (areEventsValid) return;
  throw new InvalidRunEventError('Invalid Agent Response projected event sequence');
}
