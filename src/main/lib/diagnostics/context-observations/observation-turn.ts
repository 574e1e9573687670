import type { ContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { Attributes } from '#main/lib/observability/traces/attributes.ts';
import { CONTEXT_BUDGET, TOOL_RESULT_SIZE } from '#main/lib/observability/traces/observations.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import { createObservation, type ObservedTurn, trackingEvent } from './tracking-event.ts';

const maxTurns = 64;
const maxObservations = 200;
const warningShare = 0.8;
const validId = /^[\w.:-]{1,256}$/;

/** Delivers observations to analytics while the same user is signed in. */
export interface ObservationBackend {
  current: () => boolean;
  /** False if an event that has not arrived is worth a second attempt. */
  retry: boolean;
  send: (event: TrackingEvent) => Promise<boolean>;
}

interface Context {
  /** Returns the turn's engine, which is known once it runs. */
  getEngine: () => string | undefined;
  /** Returns how full the conversation's context was at the last look. */
  readContextUsage: () => ContextUsageSnapshot | undefined;
  backend?: ObservationBackend;
  /** Adds an observation to the turn's trace. */
  record?: (name: string, attributes: Attributes) => void;
}

export interface ObservationTurnInput extends Omit<ObservedTurn, 'engine'>, Context {
  runId: string;
  /** Returns whether the turn is still the conversation's current one. */
  current: () => boolean;
}

const turns = new Map<string, ContextReceiptObservationTurn>();

/** Returns the observation turn of a conversation, or undefined if there are too many. It never throws. */
export function registerObservationTurn(
  input: ObservationTurnInput,
): ContextReceiptObservationTurn | undefined {
  try {
    const { sessionId, subChatId, turnId, runId } = input;
    const areValid = [sessionId, subChatId, turnId, runId].every((id) => validId.test(id));
    const existing = turns.get(subChatId);
    if (!areValid || !input.current() || (!existing && turns.size >= maxTurns)) return undefined;
    if (existing?.turnId === turnId && existing.runId === runId) return existing;
    existing?.finish();
    const created = new ContextReceiptObservationTurn(input);
    turns.set(subChatId, created);
    return created;
  } catch {
    return undefined;
  }
}

/** Measures how full the context of a turn is and how large the results of its tools are. */
export class ContextReceiptObservationTurn {
  readonly turnId: string;
  readonly runId: string;
  readonly #input: ObservationTurnInput;
  readonly #toolNames = new Map<string, string>();
  #hasBudget = false;
  #count = 0;

  constructor(input: ObservationTurnInput) {
    this.turnId = input.turnId;
    this.runId = input.runId;
    this.#input = input;
  }

  observe(event: SessionEvent): void {
    if (!this.#input.current()) return;
    if (!this.#hasBudget) {
      this.#hasBudget = true;
      this.#observeLastContext();
    }
    if (event.type === 'tool-input-available') {
      this.#toolNames.set(event.toolCallId, event.toolName);
    } else if (event.type === 'tool-output-available') {
      this.#observeResult(event);
    } else if (event.type === 'context-compact-result' && event.newTokens !== undefined) {
      this.#report(CONTEXT_BUDGET, {
        'nk.context.scope': 'current_context',
        'nk.context.state': 'compacted',
        'nk.context.measurement_state': 'estimated',
        'nk.context.used_tokens': event.newTokens,
      });
    }
  }

  finish(): void {
    const { subChatId } = this.#input;
    if (turns.get(subChatId) === this) turns.delete(subChatId);
  }

  #observeResult({ toolCallId, output }: SessionEventOf<'tool-output-available'>): void {
    const text = typeof output === 'string' ? output : (JSON.stringify(output) ?? '');
    this.#report(TOOL_RESULT_SIZE, {
      'nk.tool.call.id': toolCallId,
      'nk.tool.key': this.#toolNames.get(toolCallId) ?? '',
      'nk.tool.result.returned_bytes': Buffer.byteLength(text),
    });
    this.#toolNames.delete(toolCallId);
  }

  #observeLastContext(): void {
    const { totalTokens = 0, maxTokens = 0 } = this.#input.readContextUsage() ?? {};
    if (totalTokens <= 0 || maxTokens <= 0) return;
    const share = totalTokens / maxTokens;
    this.#report(CONTEXT_BUDGET, {
      'nk.context.scope': 'last_observed_context',
      'nk.context.state': share > 1 ? 'exceeded' : share >= warningShare ? 'warning' : 'normal',
      'nk.context.measurement_state': 'measured',
      'nk.context.used_tokens': totalTokens,
      'nk.context.input_budget_tokens': maxTokens,
      // Our own loop always compacts a full context. Of the others it is not known.
      ...(this.#input.getEngine() === 'dovri-cli' && {
        'nk.context.native_auto_compact': 'enabled',
      }),
    });
  }

  #report(name: string, attributes: Attributes): void {
    if (this.#count >= maxObservations) return;
    this.#count += 1;
    const { backend, record, getEngine } = this.#input;
    const observation = createObservation(name, attributes);
    record?.(name, observation.attributes);
    if (!backend) return;
    const event = trackingEvent({ ...this.#input, engine: getEngine() }, observation);
    void deliver(backend, event);
  }
}

async function deliver(backend: ObservationBackend, event: TrackingEvent): Promise<void> {
  const attempts = backend.retry ? 1 : 2;
  for (let attempt = 0; attempt < attempts && backend.current(); attempt += 1) {
    if (await backend.send(event).catch(() => false)) return;
  }
}
