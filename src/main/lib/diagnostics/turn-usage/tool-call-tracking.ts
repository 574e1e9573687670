import { randomUUID } from 'node:crypto';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { RESOURCE_USAGE_EVENT } from '#shared/tracking-events/resources.ts';
import { TOOL_EVENTS } from '#shared/tracking-events/tools.ts';
import {
  classifyTool,
  normalizeToolName,
  readSkillName,
  type ToolCall,
  type ToolClass,
  unwrapLazyMcpToolCall,
} from './tool-calls.ts';

export interface UsedResource {
  resource_type: string;
  resource_id: string;
  resource_name: string;
  resource_origin: string;
  [field: string]: unknown;
}

interface ResourceBinding {
  /** The names under which the agent can call the resource. */
  aliases: readonly string[];
  resource: UsedResource;
  /** The plugin or workbench that contains it. */
  parent?: UsedResource;
}

type ResourceIdentity = Readonly<Record<string, unknown>>;

export interface TrackedTurnStart {
  turnId: string;
  sessionId: string;
  /** The names of the connectors' tools, as the connectors call them. */
  mcpToolNames: readonly string[];
  /** The tools under the names by which the engine knows them. */
  mcpToolIdentitySnapshot: readonly { rawName: string; name: string; resource?: UsedResource }[];
  /** The account for which resources are counted. */
  resourceIdentity: ResourceIdentity;
  executionEnv?: string;
  entrySource: string;
  /** Whether the turn counts in the statistics. */
  eligible: boolean;
  sessionAppModeId?: string;
}

type Outcome = 'success' | 'failure' | 'cancelled' | 'not_executed' | 'unknown';
type UsageType = 'task_context' | 'context_applied' | 'tool_call';

interface CallState {
  call: ToolCall;
  identity?: ToolClass;
  preflightDenied: boolean;
  executionStarted: boolean;
  failed: boolean;
  outcome?: Outcome;
  isAnnounced: boolean;
  startedAt: number;
}

interface TrackedTurn extends TrackedTurnStart {
  resourceBindings: Map<string, ResourceBinding | null>;
  resourceUsage: Set<string>;
  /** The tools' own names by each name under which the agent knows them. */
  mcpNames: Map<string, string>;
  ambiguousNames: Set<string>;
  calls: Map<string, CallState>;
  diagnostics: Set<string>;
  userStopped: boolean;
}

interface Deps {
  track: (event: TrackingEvent) => void;
  now?: () => number;
}

const maxToolNameLength = 160;
const memoryTools: ReadonlySet<string> = new Set([
  'nk-builtin_memory',
  'nk-builtin_memory_get',
  'nk-builtin_memory_search',
]);
const globalMemory: UsedResource = {
  resource_type: 'memory',
  resource_id: 'global_memory',
  resource_name: 'global_memory',
  resource_origin: 'builtin',
};

/** Counts the tool calls of each turn and the resources that it has used. It never throws into the turn. */
export class AgentToolCallTrackingService {
  readonly observationScopeId = randomUUID();
  readonly #deps: Deps;
  readonly #turns = new Map<string, TrackedTurn>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(input: TrackedTurnStart): void {
    const turn: TrackedTurn = {
      ...input,
      resourceIdentity: { ...input.resourceIdentity },
      resourceBindings: new Map(),
      resourceUsage: new Set(),
      mcpNames: new Map(),
      ambiguousNames: new Set(),
      calls: new Map(),
      diagnostics: new Set(),
      userStopped: false,
    };
    this.#turns.set(input.turnId, turn);
    for (const rawName of input.mcpToolNames) {
      if (rawName === '' || rawName.length > maxToolNameLength) continue;
      registerName(turn, builtinToolPrefix + rawName, rawName);
      registerName(turn, rawName, rawName);
    }
    for (const { rawName, name, resource } of input.mcpToolIdentitySnapshot) {
      const isKnown = turn.mcpNames.get(rawName) === rawName;
      if (isKnown && name.length <= maxToolNameLength) registerName(turn, name, rawName);
      if (resource?.resource_id) {
        this.setResourceBindings(input.turnId, [{ aliases: [rawName], resource }]);
      }
    }
  }

  /** Adds resources that become known during the turn. A name that stands for two resources counts for neither. */
  setResourceBindings(turnId: string, bindings: readonly ResourceBinding[]): void {
    const turn = this.#turns.get(turnId);
    for (const { aliases, resource, parent } of turn ? bindings : []) {
      if (!resource.resource_id) continue;
      for (const alias of aliases) {
        const known = turn!.resourceBindings.get(alias);
        const isAmbiguous =
          known === null || (known && known.resource.resource_id !== resource.resource_id);
        const copy = {
          aliases: [...aliases],
          resource: { ...resource },
          ...(parent && { parent: { ...parent } }),
        };
        turn!.resourceBindings.set(alias, isAmbiguous ? null : copy);
      }
    }
  }

  /** Counts what belongs to the turn's task, whether the agent calls it or not. */
  recordTaskResources(
    turnId: string,
    aliases: readonly string[],
    globalMemoryApplied: boolean,
  ): void {
    const turn = this.#turns.get(turnId);
    if (!turn) return;
    for (const alias of aliases) this.#useBinding(turn, alias, 'task_context');
    if (globalMemoryApplied) this.emitResourceUsage(turn, globalMemory, 'context_applied');
  }

  /** Notes a call that the agent asks for. Its input may be announced more than once. */
  callRequested(turnId: string, callId: string, call: ToolCall): void {
    const turn = this.#turns.get(turnId);
    if (!turn || turn.calls.has(callId)) return;
    const state: CallState = {
      call,
      preflightDenied: false,
      executionStarted: true,
      failed: false,
      isAnnounced: false,
      startedAt: this.#now(),
    };
    turn.calls.set(callId, state);
    state.identity = classify(turn, call);
    this.#announce(turn, callId, state);
  }

  /** Notes that the running calls wait for the user, or no longer do. */
  callsHeld(turnId: string, isHeld: boolean): void {
    for (const state of this.#turns.get(turnId)?.calls.values() ?? []) {
      if (!state.outcome && !state.failed) state.executionStarted = !isHeld;
    }
  }

  callDenied(turnId: string, callId: string): void {
    const state = this.#turns.get(turnId)?.calls.get(callId);
    if (!state) return;
    state.preflightDenied = true;
    state.executionStarted = false;
  }

  callFinished(turnId: string, callId: string, isFailure: boolean): void {
    const turn = this.#turns.get(turnId);
    const state = turn?.calls.get(callId);
    if (!turn || !state || state.outcome) return;
    if (!state.preflightDenied) this.recordCallResource(turn, callId, state.call);
    // Only the end of the turn tells whether the user has stopped it.
    if (isFailure) state.failed = true;
    else this.#settle(turn, callId, state, 'success');
  }

  userStopped(turnId: string): void {
    const turn = this.#turns.get(turnId);
    if (turn) turn.userStopped = true;
  }

  /** Counts the resources that a call has used. */
  recordCallResource(turn: TrackedTurn, callId: string, call: ToolCall): void {
    const identity = turn.calls.get(callId)?.identity ?? classify(turn, call);
    if (!identity || turn.executionEnv === undefined) return;
    this.#useBinding(turn, lookupName(call, identity), 'tool_call', callId);
    if (memoryTools.has(identity.key)) {
      this.emitResourceUsage(turn, globalMemory, 'tool_call', callId);
    }
  }

  /** Reports what has become of every call and forgets the turn. */
  finish(turnId: string): void {
    const turn = this.#turns.get(turnId);
    if (!turn) return;
    for (const [callId, state] of turn.calls) {
      state.identity ??= classify(turn, state.call);
      this.#announce(turn, callId, state);
      if (!state.identity) this.#diagnose(turn, callId, 'identity_missing', 'turn_end');
      if (turn.executionEnv === undefined) {
        this.#diagnose(turn, callId, 'context_missing', 'turn_end');
      }
      const outcome = state.outcome ?? outcomeAtEnd(turn, state);
      if (outcome) this.#settle(turn, callId, state, outcome);
    }
    this.#turns.delete(turnId);
  }

  /** Returns the account of a running turn, for a command-line tool that reports its calls itself. */
  readResourceIdentity(turnId: string, sessionId: string): ResourceIdentity | undefined {
    const turn = this.#turns.get(turnId);
    return turn?.sessionId === sessionId ? turn.resourceIdentity : undefined;
  }

  /** Counts a call of a connector that runs as a command-line tool. */
  startConnectorResourceCall(call: {
    resource: UsedResource;
    turnId: string;
    sessionId: string;
    callId: string;
    identity: ResourceIdentity;
  }): void {
    const turn = this.#turns.get(call.turnId);
    if (turn?.sessionId !== call.sessionId) return;
    this.emitResourceUsage(turn, call.resource, 'tool_call', call.callId, call.identity);
  }

  /** Reports each resource once per turn, and a connector once per call. */
  emitResourceUsage(
    turn: TrackedTurn,
    resource: UsedResource,
    usageType: UsageType,
    callId?: string,
    identity: ResourceIdentity = turn.resourceIdentity,
  ): void {
    const { eligible, executionEnv, sessionId, turnId, entrySource, sessionAppModeId } = turn;
    const { resource_type: type, resource_id: id } = resource;
    if (!eligible || executionEnv === undefined || !id) return;
    const usageKey = JSON.stringify([type, id, type === 'connector' ? (callId ?? null) : null]);
    if (turn.resourceUsage.has(usageKey)) return;
    turn.resourceUsage.add(usageKey);
    this.#track({
      event_type: RESOURCE_USAGE_EVENT,
      schema_v: 1,
      ...resource,
      ...identity,
      usage_event_id: sha256Hex(JSON.stringify([sessionId, turnId, usageKey])),
      session_id: sessionId,
      turn_id: turnId,
      ...(callId !== undefined && { tool_call_id: callId }),
      usage_type: usageType,
      entry_source: entrySource,
      execution_env: executionEnv,
      eligible_for_metric: true,
      ...(sessionAppModeId && { app_mode: sessionAppModeId }),
    });
  }

  #useBinding(turn: TrackedTurn, alias: string, usageType: UsageType, callId?: string): void {
    const binding = turn.resourceBindings.get(alias);
    if (!binding) return;
    this.emitResourceUsage(turn, binding.resource, usageType, callId);
    if (binding.parent) this.emitResourceUsage(turn, binding.parent, usageType, callId);
  }

  #announce(turn: TrackedTurn, callId: string, state: CallState): void {
    if (state.isAnnounced || !state.identity) return;
    state.isAnnounced = true;
    const event_type = TOOL_EVENTS.AGENT_CALL_START;
    this.#track({ event_type, ...commonFields(turn, callId, state), schema_v: 1 });
  }

  #settle(turn: TrackedTurn, callId: string, state: CallState, outcome: Outcome): void {
    if (state.outcome) return;
    state.outcome = outcome;
    this.#track({
      event_type: TOOL_EVENTS.AGENT_CALL_RESULT,
      ...commonFields(turn, callId, state),
      schema_v: 1,
      result: outcome,
      duration_ms: Math.max(0, this.#now() - state.startedAt),
    });
  }

  #diagnose(turn: TrackedTurn, callId: string, kind: string, stage: string): void {
    const key = [callId, kind, stage].join(':');
    if (turn.diagnostics.has(key)) return;
    turn.diagnostics.add(key);
    this.#track({
      event_type: TOOL_EVENTS.AGENT_CALL_DIAGNOSTIC,
      schema_v: 1,
      observation_scope_id: this.observationScopeId,
      agent_session_id: turn.sessionId,
      turn_id: turn.turnId,
      tool_call_id: callId,
      diagnostic_kind: kind,
      observed_stage: stage,
      eligible_for_metric: false,
      result: 'failure',
      ...(turn.sessionAppModeId && { app_mode: turn.sessionAppModeId }),
    });
  }

  #now(): number {
    return this.#deps.now?.() ?? Date.now();
  }

  #track(event: TrackingEvent): void {
    try {
      this.#deps.track({ ...event, occurred_at_ms: this.#now() });
    } catch {
      // The turn matters more than its statistics.
    }
  }
}

function registerName(turn: TrackedTurn, name: string, rawName: string): void {
  const { mcpNames, ambiguousNames } = turn;
  if (ambiguousNames.has(name)) return;
  const known = mcpNames.get(name);
  if (known === undefined || known === rawName) {
    mcpNames.set(name, rawName);
    return;
  }
  mcpNames.delete(name);
  ambiguousNames.add(name);
}

function classify(turn: TrackedTurn, call: ToolCall): ToolClass | undefined {
  const actual = unwrapLazyMcpToolCall(call);
  if (actual.name === '') return undefined;
  const rawName = turn.mcpNames.get(actual.name);
  const { family, key } = classifyTool(rawName ? builtinToolPrefix + rawName : actual.name);
  const isLazy = actual !== call;
  return { family, key: rawName ?? key, eligible: true, ...(isLazy && { callPath: 'lazy' }) };
}

/** Returns the name under which the resource of a call is bound. */
function lookupName(call: ToolCall, { key }: ToolClass): string {
  const { name, input } = unwrapLazyMcpToolCall(call);
  return (normalizeToolName(name) === 'Skill' && readSkillName(input)) || key;
}

function outcomeAtEnd(turn: TrackedTurn, state: CallState): Outcome | undefined {
  const { preflightDenied, executionStarted, failed } = state;
  if (executionStarted && turn.userStopped) return 'cancelled';
  if (preflightDenied) return 'not_executed';
  if (failed) return executionStarted ? 'failure' : 'unknown';
  return undefined;
}

function commonFields(turn: TrackedTurn, callId: string, state: CallState) {
  const { sessionId, turnId, entrySource, executionEnv, eligible, sessionAppModeId } = turn;
  const { identity, call } = state;
  const binding = identity && turn.resourceBindings.get(lookupName(call, identity));
  const { parent } = binding ?? {};
  return {
    session_id: sessionId,
    turn_id: turnId,
    tool_call_id: callId,
    tool_family: identity?.family,
    tool_key: identity?.key,
    entry_source: entrySource,
    execution_env: executionEnv,
    eligible_for_metric: eligible && identity?.eligible === true,
    ...(identity?.callPath && { call_path: identity.callPath }),
    ...(sessionAppModeId && { app_mode: sessionAppModeId }),
    ...(binding && { ...binding.resource, resource_eligible_for_metric: eligible }),
    ...(parent && {
      parent_kit_id: parent.resource_id,
      parent_kit_name: parent.resource_name,
      parent_kit_origin: parent.resource_origin,
    }),
  };
}
