import { isDeepStrictEqual } from 'node:util';
import {
  type EngineToolCallContent,
  projectEngineContentText,
} from '#main/lib/agent-engines/events/engine-content.ts';
import type { EngineEvent, EngineToolEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import {
  normalizeEngineToolInput,
  normalizeEngineToolName,
  shouldProjectEngineToolToConversation,
} from '#shared/agent-engines/native-tools.ts';
import { parseJson } from '#shared/json.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import {
  normalizeDovriBashResult,
  normalizeEngineCommandCompletion,
} from '../../sdk-events/engine-events/command-results.ts';
import { applyEngineAffectedResources } from '../../sdk-events/engine-events/tool-enrichment.ts';
import { type MetadataUpdate, mergeToolCallMetadata, type ToolCallMetadata } from './records.ts';
import { endsToolCall } from './router.ts';

interface ToolState {
  toolCallId: string;
  toolName: string;
  /** The normalised input as text. */
  snapshot?: string;
  published?: { input: unknown };
  metadata: ToolCallMetadata;
}

const startedStatuses: readonly unknown[] = ['in-progress', 'completed', 'failed'];

/** Projects the calls of an engine's own tools during one turn. */
export class ToolProjection {
  readonly #engine: EngineId;
  readonly #serverNames: readonly string[];
  readonly #tools = new Map<string, ToolState>();
  readonly #known = new Set<string>();
  readonly #suppressed = new Set<string>();
  #events: SessionEvent[] = [];

  constructor(engine: EngineId, hostMcpServerNames: readonly string[]) {
    this.#engine = engine;
    this.#serverNames = hostMcpServerNames;
  }

  /** Leaves out the remaining events of a call. */
  suppress(toolCallId: string): void {
    this.#suppressed.add(toolCallId);
  }

  project(event: EngineToolEvent): SessionEvent[] {
    const { toolCallId } = event;
    const name = 'toolName' in event ? event.toolName : undefined;
    if (name && !shouldProjectEngineToolToConversation(this.#engine, name))
      this.suppress(toolCallId);
    if (this.#suppressed.has(toolCallId)) {
      if (endsToolCall(event)) this.#suppressed.delete(toolCallId);
      return [];
    }
    const hasEnded = this.#known.has(toolCallId) && !this.#tools.has(toolCallId);
    if (hasEnded) return [];
    this.#events = [];
    if (event.type === 'ToolCallStart') {
      if (!this.#known.has(toolCallId)) this.#start(event);
    } else if (event.type === 'ToolCallUpdated') this.#update(event);
    else if (event.type === 'ToolCallResult') this.#complete(event);
    else this.#failTool(this.#ensure({ toolCallId }), 'The call was cancelled.');
    return this.#events;
  }

  #start(event: MetadataUpdate): ToolState {
    const { toolCallId, toolName: nativeName = 'unknown', input } = event;
    const toolName = normalizeEngineToolName(this.#engine, nativeName, this.#serverNames);
    const metadata = mergeToolCallMetadata({}, event);
    const tool = { toolCallId, toolName, metadata, snapshot: this.#serialize(toolName, input) };
    this.#tools.set(toolCallId, tool);
    this.#known.add(toolCallId);
    this.#events.push({
      type: 'tool-input-start',
      toolCallId,
      toolName,
      parentToolUseId: null,
      ...(Object.keys(metadata).length > 0 && { toolMetadata: { ...metadata } }),
    });
    if (tool.snapshot) {
      this.#events.push({ type: 'tool-input-delta', toolCallId, inputTextDelta: tool.snapshot });
    }
    this.#addContent(toolCallId, event.content);
    return tool;
  }

  #ensure({ toolCallId, toolName }: MetadataUpdate): ToolState {
    return this.#tools.get(toolCallId) ?? this.#start({ toolCallId, toolName });
  }

  #update(event: EngineEvent<'ToolCallUpdated'>): void {
    const tool = this.#ensure(event);
    this.#updateMetadata(tool, event);
    const snapshot = this.#serialize(tool.toolName, event.input);
    if (snapshot) tool.snapshot = snapshot;
    if (tool.published || startedStatuses.includes(event.status)) this.#publishInput(tool);
    this.#addContent(tool.toolCallId, event.content);
  }

  #complete({ toolCallId, content, rawOutput, isError }: EngineEvent<'ToolCallResult'>): void {
    const tool = this.#ensure({ toolCallId });
    // Inline images and sounds are stored as files instead.
    const text = projectEngineContentText(content.filter((block) => !('data' in block)));
    const completion = normalizeEngineCommandCompletion(this.#engine, tool.toolName, rawOutput);
    const command = normalizeDovriBashResult(
      tool.toolName,
      completion
        ? {
            stdout: completion.combined,
            exitCode: completion.exitCode,
            interrupted: completion.status === 'timed-out',
          }
        : rawOutput,
    );
    if (isError || command?.failed) {
      this.#failTool(tool, text || (command?.errorText ?? 'The call failed.'));
      return;
    }
    this.#publishInput(tool);
    this.#updateMetadata(tool, { toolCallId }, 'completed');
    const output = command?.output ?? (text || (rawOutput ?? ''));
    this.#events.push({ type: 'tool-output-available', toolCallId, output });
    this.#tools.delete(toolCallId);
  }

  #failTool(tool: ToolState, errorText: string): void {
    const { toolCallId } = tool;
    this.#publishInput(tool);
    const metadata = { ...tool.metadata, status: 'failed' };
    this.#events.push(
      { type: 'tool-call-metadata-updated', toolCallId, metadata },
      { type: 'tool-output-error', toolCallId, errorText },
    );
    this.#tools.delete(toolCallId);
  }

  #publishInput(tool: ToolState): void {
    const { toolCallId, toolName, snapshot, metadata, published } = tool;
    const parsed = snapshot ? (parseJson(snapshot) ?? snapshot) : {};
    const input = applyEngineAffectedResources(toolName, parsed, metadata.locations ?? []);
    if (published && isDeepStrictEqual(published.input, input)) return;
    tool.published = { input };
    const call = { toolCallId, toolName, input, parentToolUseId: null };
    this.#events.push({ type: 'tool-input-available', ...call });
  }

  #updateMetadata(tool: ToolState, update: MetadataUpdate, status?: string): void {
    const metadata = mergeToolCallMetadata(tool.metadata, update, status);
    if (isDeepStrictEqual(metadata, tool.metadata)) return;
    tool.metadata = metadata;
    const { toolCallId } = tool;
    this.#events.push({
      type: 'tool-call-metadata-updated',
      toolCallId,
      metadata: { ...metadata },
    });
  }

  #addContent(toolCallId: string, items: readonly EngineToolCallContent[] = []): void {
    for (const item of items) {
      if (item.type === 'diff') {
        const { type: _, ...diff } = item;
        this.#events.push({ type: 'tool-diff-available', toolCallId, diff });
      } else if (item.type === 'terminal') {
        const { type: _, ...terminal } = item;
        this.#events.push({ type: 'tool-terminal-available', toolCallId, terminal });
      }
    }
  }

  #serialize(toolName: string, input: unknown): string | undefined {
    if (input === undefined || input === null) return undefined;
    const normalized = normalizeEngineToolInput(this.#engine, toolName, input);
    return typeof normalized === 'string' ? normalized : JSON.stringify(normalized);
  }
}
