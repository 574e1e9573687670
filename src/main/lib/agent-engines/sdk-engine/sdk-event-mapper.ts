import { randomUUID } from 'node:crypto';
import { toBlocks } from '#platform/agent-sdk/model/request.ts';
import type {
  SdkAssistantMessage,
  SdkCompaction,
  SdkMessage,
  SdkPromptSuggestion,
  SdkResultMessage,
  SdkStreamEvent,
  SdkSystemMessage,
  SdkUserMessage,
} from '#shared/model-api/sdk-messages.ts';
import {
  type EngineEvent,
  engineEvent,
  type EngineEventScope,
  ROOT_ENGINE_EVENT_SCOPE,
  type ScopedEngineEvent,
} from '../events/engine-event.ts';
import { fieldsOf, textOf, withoutUndefined } from '../events/wire-values.ts';
import { SdkMessageStreams } from './sdk-message-streams.ts';
import {
  type CompactionOutcome,
  normalizeZezeziziGoal,
  readZezeziziCompactionOutcome,
} from './sdk-readers.ts';
import { SdkToolCalls } from './sdk-tool-calls.ts';

const conversationTypes = new Set(['assistant', 'user', 'stream_event']);

class TurnState {
  readonly streams = new SdkMessageStreams();
  readonly tools = new SdkToolCalls();
  /** The text of these messages has been streamed, so their complete form adds only tool calls. */
  readonly partialMessageIds = new Set<string>();
  currentScope = ROOT_ENGINE_EVENT_SCOPE;
  waitingForRunResume = false;
  activeCompactionId: string | undefined;
  completedCompactionId: string | undefined;
  lastResultCompactionOutcome: CompactionOutcome | undefined;
}

/** Turns the messages of one agent SDK session into engine events. */
export class ZezeziziEventMapper {
  readonly #compactionOutcomesV2: boolean;
  #turn = new TurnState();

  /** With `compactionOutcomesV2`, a result settles the compaction in progress. */
  constructor({ compactionOutcomesV2 = false } = {}) {
    this.#compactionOutcomesV2 = compactionOutcomesV2;
  }

  get lastResultCompactionOutcome(): CompactionOutcome | undefined {
    return this.#turn.lastResultCompactionOutcome;
  }

  resetTurn(): void {
    this.#turn = new TurnState();
  }

  mapScopedMessage(message: SdkMessage): ScopedEngineEvent[] {
    const scope = this.resolveMessageScope(message);
    this.#turn.currentScope = scope;
    return this.mapMessageEvents(message).map((event) => ({ event, scope }));
  }

  resolveMessageScope(message: SdkMessage): EngineEventScope {
    const parentId = textOf(fieldsOf(message).parent_tool_use_id);
    return parentId ? this.#turn.tools.scopeOfChildRun(parentId) : ROOT_ENGINE_EVENT_SCOPE;
  }

  mapMessageEvents(message: SdkMessage): EngineEvent[] {
    const resumes = this.#turn.waitingForRunResume && conversationTypes.has(message.type);
    if (!resumes) return this.#dispatch(message);
    this.#turn.waitingForRunResume = false;
    return [engineEvent('RunStatusUpdated', { status: 'running' }), ...this.#dispatch(message)];
  }

  closeOpenScopedStreams(): ScopedEngineEvent[] {
    return this.#turn.streams.close();
  }

  cancelOpenToolCalls(): ScopedEngineEvent[] {
    return this.#turn.tools.cancelOpen();
  }

  settleInterruptedCompaction(status: 'cancelled' | 'failed'): EngineEvent[] {
    const compactionId = this.#turn.activeCompactionId;
    this.#turn.activeCompactionId = undefined;
    return compactionId ? [engineEvent('CompactionUpdated', { compactionId, status })] : [];
  }

  #dispatch(message: SdkMessage): EngineEvent[] {
    if (message.type === 'assistant') return this.#handleAssistant(message);
    if (message.type === 'user') return this.#handleUser(message);
    if (message.type === 'system') return this.#handleSystem(message);
    if (message.type === 'result') return this.#handleResult(message);
    if (message.type === 'stream_event') return this.#handlePartial(message);
    if (message.type === 'prompt_suggestion') return handlePromptSuggestion(message);
    return [custom(textOf(message.type) ?? 'unknown', message)];
  }

  #handlePartial({ uuid = '', event }: SdkStreamEvent): EngineEvent[] {
    const { streams, partialMessageIds, currentScope: scope } = this.#turn;
    if (event.type === 'content_block_stop') {
      return this.#closeStreams((id) => id === `${uuid}:${event.index}`);
    }
    if (event.type !== 'content_block_delta') return [];
    const { delta, index } = event;
    const id = `${uuid}:${index}`;
    if (delta.type !== 'text_delta' && delta.type !== 'thinking_delta') return [];
    partialMessageIds.add(uuid);
    return delta.type === 'text_delta'
      ? streams.append('Text', id, delta.text, scope)
      : streams.append('Thinking', id, delta.thinking, scope);
  }

  #handleAssistant({ uuid = '', message }: SdkAssistantMessage): EngineEvent[] {
    const { streams, tools, partialMessageIds, currentScope: scope } = this.#turn;
    const wasStreamed = partialMessageIds.delete(uuid);
    const unfinished = this.#closeStreams((id) => id.startsWith(`${uuid}:`));
    const events = message.content.flatMap((block) => {
      if (block.type === 'tool_use') return tools.start(block, scope);
      if (wasStreamed || (block.type !== 'text' && block.type !== 'thinking')) return [];
      const id = randomUUID();
      const opened =
        block.type === 'text'
          ? streams.append('Text', id, block.text, scope)
          : streams.append('Thinking', id, block.thinking, scope);
      return [...opened, ...this.#closeStreams((open) => open === id)];
    });
    return [...unfinished, ...events];
  }

  #handleUser({ message, tool_use_result: rawOutput }: SdkUserMessage): EngineEvent[] {
    return toBlocks(message.content).flatMap((block) =>
      block.type === 'tool_result' ? this.#turn.tools.end(block, rawOutput) : [],
    );
  }

  #handleSystem(message: SdkSystemMessage): EngineEvent[] {
    const { tools } = this.#turn;
    if (message.subtype === 'compaction') return this.#handleCompaction(message);
    if (message.subtype === 'task_started') return tools.handleTaskStarted(message);
    if (message.subtype === 'task_notification') {
      // The agent answers the notification unasked, and its next message resumes the run.
      this.#turn.waitingForRunResume = true;
      return tools.handleTaskNotification(message, message);
    }
    const goal = normalizeZezeziziGoal(fieldsOf(message).goal);
    return [goal ? custom('goal', goal) : custom(`system_${message.subtype}`, message)];
  }

  #handleCompaction({
    compaction_id: compactionId,
    status,
    summary,
    error,
  }: SdkCompaction): EngineEvent[] {
    const turn = this.#turn;
    if (compactionId === turn.completedCompactionId) return [];
    turn.activeCompactionId = status === 'in-progress' ? compactionId : undefined;
    if (status === 'completed') turn.completedCompactionId = compactionId;
    const blocks = summary ? [{ type: 'text' as const, text: summary }] : undefined;
    return [
      engineEvent(
        'CompactionUpdated',
        withoutUndefined({ compactionId, status, summary: blocks, error }),
      ),
    ];
  }

  #handleResult(result: SdkResultMessage): EngineEvent[] {
    const turn = this.#turn;
    const events = [engineEvent('RunStatusUpdated', { status: 'idle' }), custom('result', result)];
    const compactionId = turn.activeCompactionId;
    turn.waitingForRunResume = false;
    turn.lastResultCompactionOutcome = undefined;
    if (!this.#compactionOutcomesV2 || !compactionId) return events;
    const compactionOutcome = readZezeziziCompactionOutcome(result);
    turn.lastResultCompactionOutcome = compactionOutcome;
    turn.activeCompactionId = undefined;
    const status = compactionOutcome === 'blocked' ? 'failed' : compactionOutcome;
    const metadata = { source: 'zezezizi-result', compactionOutcome };
    return [engineEvent('CompactionUpdated', { compactionId, status, metadata }), ...events];
  }

  #closeStreams(matches: (messageId: string) => boolean): EngineEvent[] {
    return this.#turn.streams.close(matches).map(({ event }) => event);
  }
}

function handlePromptSuggestion({ suggestion }: SdkPromptSuggestion): EngineEvent[] {
  return suggestion.trim() ? [custom('prompt_suggestion', { suggestion: suggestion.trim() })] : [];
}

function custom(name: string, data: unknown): EngineEvent {
  return engineEvent('Custom', { name: `zezezizi_${name}`, data });
}
