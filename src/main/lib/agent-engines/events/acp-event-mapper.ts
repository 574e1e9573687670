import { AcpMessageStreams } from './acp-message-streams.ts';
import {
  type AcpUpdate,
  handleAvailableCommands,
  handleCompactionUpdate,
  handlePlanUpdate,
  handleUsage,
} from './acp-status-updates.ts';
import {
  applyToolFields,
  isToolOpen,
  isUsableInput,
  readToolFields,
  resultBlocksOf,
  type ToolState,
} from './acp-tool-state.ts';
import type { ChildRunStrategy } from './child-runs.ts';
import { type EngineMetadata, projectEngineContentText } from './engine-content.ts';
import {
  type ChildRunScope,
  type EngineEvent,
  engineEvent,
  type EngineEventScope,
  ROOT_ENGINE_EVENT_SCOPE,
  type ScopedEngineEvent,
} from './engine-event.ts';
import { engineToolExecutionId, readAcpToolCallScope } from './tool-call-scope.ts';
import { metadataOf, textOf, withoutUndefined } from './wire-values.ts';

interface ScopeState {
  scope: EngineEventScope;
  streams: AcpMessageStreams;
  tools: Map<string, ToolState>;
}

interface ToolStateMatch {
  match?: { scope: EngineEventScope; tool: ToolState; key: string };
  isAmbiguous: boolean;
}

/** These updates repeat what the host knows already. */
const ignoredUpdates = new Set<unknown>([
  'user_message_chunk',
  'session_info_update',
  'current_mode_update',
  'config_option_update',
  'compaction_summary_chunk',
  'notice',
]);

function toolSnapshotKey(toolCallId: string, metadata?: EngineMetadata): string {
  return engineToolExecutionId(readAcpToolCallScope(metadata), toolCallId);
}

/** Turns the session updates of an ACP engine into engine events. What it cannot read becomes a `Custom` event. */
export class AcpEventMapper {
  readonly #childRunStrategy: ChildRunStrategy;
  /** The key is the id of a child run, or undefined for the root. */
  readonly #scopeStates = new Map<string | undefined, ScopeState>();
  readonly #scopedToolCallIds = new Set<string>();
  readonly #childScopes = new Map<string, ChildRunScope>();
  #currentScope = ROOT_ENGINE_EVENT_SCOPE;

  constructor(childRunStrategy: ChildRunStrategy) {
    this.#childRunStrategy = childRunStrategy;
  }

  mapUpdate(update: AcpUpdate): ScopedEngineEvent[] {
    return this.#inScope(this.resolveUpdateScope(update), () => this.#dispatch(update));
  }

  /** Closes the streams and tool calls that are open when a run ends, and forgets the run. */
  finishRun(): ScopedEngineEvent[] {
    // Sub-agents come first, so that they end before the calls that started them.
    const events = [...this.#scopeStates.values()]
      .reverse()
      .flatMap(({ scope, streams, tools }) =>
        this.#inScope(scope, () => [
          ...streams.close(),
          ...[...tools.values()]
            .filter(isToolOpen)
            .flatMap((tool) => endOfTool({ ...tool, status: 'cancelled' })),
        ]),
      );
    this.#scopeStates.clear();
    this.#scopedToolCallIds.clear();
    this.#childScopes.clear();
    return events;
  }

  resolveUpdateScope(update: AcpUpdate): EngineEventScope {
    const metadata = metadataOf(update);
    const named = this.#childRunStrategy.resolveScope(metadata);
    const known = named.kind === 'child-run' && this.#childScopes.get(named.childRunId);
    if (known) {
      return { ...known, ...named, depth: named.parentChildRunId ? named.depth : known.depth };
    }
    const { sessionUpdate, toolCallId } = update;
    const isOfTool = sessionUpdate === 'tool_call' || sessionUpdate === 'tool_call_update';
    if (!isOfTool || typeof toolCallId !== 'string') return named;
    const { match, isAmbiguous } = this.findToolStateMatch(toolCallId, metadata);
    if (!isAmbiguous) return match?.scope ?? named;
    return {
      kind: 'child-run',
      childRunId: `orphan:${toolCallId}`,
      parentToolCallId: toolCallId,
      agentName: 'Sub-agent',
      depth: 1,
    };
  }

  findToolStateMatch(
    toolCallId: string,
    metadata?: EngineMetadata,
    forPermission = false,
  ): ToolStateMatch {
    const wanted = toolSnapshotKey(toolCallId, metadata);
    // A permission request may lack the scope that the updates of its tool call carry.
    const matchesById =
      forPermission && wanted === toolCallId && this.#scopedToolCallIds.has(toolCallId);
    const matches = [...this.#scopeStates.values()].flatMap(({ scope, tools }) =>
      [...tools]
        .filter(
          ([key, tool]) =>
            key === wanted || (matchesById && tool.toolCallId === toolCallId && isToolOpen(tool)),
        )
        .map(([key, tool]) => ({ scope, tool, key })),
    );
    return matches.length > 1 ? { isAmbiguous: true } : { match: matches[0], isAmbiguous: false };
  }

  /** Takes a tool's input from its permission request, if the tool call has not carried it. */
  absorbScopedPermissionToolSnapshot(toolCall: AcpUpdate): ScopedEngineEvent[] {
    const { rawInput, title } = toolCall;
    const toolCallId = textOf(toolCall.toolCallId) ?? '';
    const { match } = this.findToolStateMatch(toolCallId, metadataOf(toolCall), true);
    if (!match || !isUsableInput(rawInput) || match.tool.inputSource === 'tool') return [];
    const update = {
      sessionUpdate: 'tool_call_update',
      toolCallId,
      rawInput,
      title: textOf(title),
      ...(match.key !== toolCallId && { _meta: match.tool.metadata }),
    };
    return this.#inScope(match.scope, () => this.#handleTool(update, 'permission'));
  }

  appendChildRunStarted(events: EngineEvent[], tool: ToolState): void {
    const { childRun, toolCallId: parentToolCallId } = tool;
    if (!childRun || tool.childRunStarted) return;
    tool.childRunStarted = true;
    const parent = this.#currentScope.kind === 'child-run' ? this.#currentScope : undefined;
    this.#childScopes.set(childRun.childRunId, {
      kind: 'child-run',
      childRunId: childRun.childRunId,
      parentToolCallId,
      ...(parent && { parentChildRunId: parent.childRunId }),
      agentName: childRun.name,
      depth: (parent?.depth ?? 0) + 1,
    });
    events.push(engineEvent('ChildRunStarted', { ...childRun, parentToolCallId }));
  }

  #inScope(scope: EngineEventScope, map: () => EngineEvent[]): ScopedEngineEvent[] {
    this.#currentScope = scope;
    return map().map((event) => ({ event, scope }));
  }

  get #state(): ScopeState {
    const scope = this.#currentScope;
    const key = scope.kind === 'root' ? undefined : scope.childRunId;
    const known = this.#scopeStates.get(key);
    if (known) return known;
    const state = { scope, streams: new AcpMessageStreams(), tools: new Map() };
    this.#scopeStates.set(key, state);
    return state;
  }

  #dispatch(update: AcpUpdate): EngineEvent[] {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        return this.#state.streams.handleContentChunk(update, 'assistant');
      case 'agent_thought_chunk':
        return this.#state.streams.handleContentChunk(update, 'thought');
      case 'tool_call':
      case 'tool_call_update':
        return this.#handleTool(update, 'tool');
      case 'plan':
      case 'plan_update':
        return handlePlanUpdate(update);
      case 'available_commands_update':
        return handleAvailableCommands(update);
      case 'usage_update':
        return handleUsage(update);
      case 'compaction_update':
        return handleCompactionUpdate(update);
      default:
        return ignoredUpdates.has(update.sessionUpdate) ? [] : [unknownUpdate(update)];
    }
  }

  #handleTool(update: AcpUpdate, origin: 'tool' | 'permission'): EngineEvent[] {
    const toolCallId = textOf(update.toolCallId);
    if (!toolCallId) return [unknownUpdate(update)];
    const { streams, tools } = this.#state;
    const fields = readToolFields(update);
    const key = toolSnapshotKey(toolCallId, fields.metadata);
    if (key !== toolCallId) this.#scopedToolCallIds.add(toolCallId);

    const known = tools.get(key);
    const hasEnded = known !== undefined && !isToolOpen(known);
    // A late update of a finished call is dropped, but some models reuse an id for their next call.
    if (hasEnded && update.sessionUpdate !== 'tool_call') return [];
    // OpenCode names a tool only in its first title.
    const toolName = fields.title ?? fields.kind ?? 'unknown';
    const tool: ToolState = known && !hasEnded ? known : { toolCallId, toolName };
    tools.set(key, tool);
    const changed = applyToolFields(tool, fields);
    if (fields.input !== undefined) tool.inputSource = origin;

    const events: EngineEvent[] = [];
    if (tool !== known) events.push(...streams.close(), startOfTool(tool));
    else if (Object.keys(changed).length > 0) {
      events.push(engineEvent('ToolCallUpdated', { toolCallId, ...changed }));
    }
    if (changed.input !== undefined || tool !== known) this.#trackChildRun(events, tool);
    if (!isToolOpen(tool)) events.push(...endOfTool(tool));
    return events;
  }

  #trackChildRun(events: EngineEvent[], tool: ToolState): void {
    const childRun = this.#childRunStrategy.resolveChildRun({ ...tool, input: tool.input });
    if (!childRun) return;
    tool.childRun = childRun;
    if (tool.childRunStarted) {
      const { childRunId, name, subagentType, prompt, description } = childRun;
      const fields = { childRunId, name, subagentType, prompt, description };
      events.push(engineEvent('ChildRunUpdated', withoutUndefined(fields)));
    }
    this.appendChildRunStarted(events, tool);
  }
}

function unknownUpdate(update: AcpUpdate): EngineEvent {
  return engineEvent('Custom', { name: 'acp_session_update_unknown', data: update });
}

function startOfTool(tool: ToolState): EngineEvent {
  const { toolCallId, toolName, input = {}, rawOutput, content, metadata } = tool;
  const fields = {
    title: tool.title ?? undefined,
    kind: tool.kind ?? undefined,
    status: tool.status ?? undefined,
    locations: tool.locations ?? undefined,
  };
  return engineEvent(
    'ToolCallStart',
    withoutUndefined({ toolCallId, toolName, input, ...fields, rawOutput, content, metadata }),
  );
}

function endOfTool(tool: ToolState): EngineEvent[] {
  const { toolCallId, rawOutput, childRun } = tool;
  const childRunId = childRun?.childRunId;
  const events: EngineEvent[] = [];
  if (tool.status === 'cancelled') {
    if (childRunId)
      events.push(engineEvent('ChildRunCompleted', { childRunId, status: 'cancelled' }));
    return [...events, engineEvent('ToolCallCancelled', { toolCallId })];
  }
  const isError = tool.status === 'failed';
  const content = resultBlocksOf(tool);
  if (childRunId) {
    const text = projectEngineContentText(content);
    const outcome = isError
      ? ({ status: 'failed', errorText: text } as const)
      : ({ status: 'completed', resultText: text } as const);
    events.push(engineEvent('ChildRunCompleted', { childRunId, ...outcome }));
  }
  return [...events, engineEvent('ToolCallResult', { toolCallId, content, rawOutput, isError })];
}
