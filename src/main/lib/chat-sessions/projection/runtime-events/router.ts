import {
  type EngineEvent,
  type EngineToolEvent,
  isToolEvent,
  shouldProjectRuntimeEventDirectly,
} from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import { normalizeEngineToolName } from '#shared/agent-engines/native-tools.ts';

export function endsToolCall({ type }: EngineToolEvent): boolean {
  return type === 'ToolCallResult' || type === 'ToolCallCancelled';
}

/**
 * Decides whether an event is projected directly or goes through SDK-style messages ("legacy"). MCP calls take
 * the latter way, where their complete results are joined to them.
 */
export class RuntimeEventProjectionRouter {
  readonly #engine: EngineId;
  readonly #serverNames: readonly string[];
  readonly #mcpCalls = new Set<string>();

  constructor(engine: EngineId, hostMcpServerNames: readonly string[] = []) {
    this.#engine = engine;
    this.#serverNames = hostMcpServerNames;
  }

  route(event: EngineEvent): 'direct' | 'legacy' {
    if (!shouldProjectRuntimeEventDirectly(event)) return 'legacy';
    if (!isToolEvent(event)) return 'direct';
    const { toolCallId } = event;
    const name = 'toolName' in event ? event.toolName : undefined;
    if (
      name &&
      normalizeEngineToolName(this.#engine, name, this.#serverNames).startsWith('mcp__')
    ) {
      this.#mcpCalls.add(toolCallId);
    } else if (event.type === 'ToolCallStart') return 'direct';
    const isMcp = this.#mcpCalls.has(toolCallId);
    if (endsToolCall(event)) this.#mcpCalls.delete(toolCallId);
    return isMcp ? 'legacy' : 'direct';
  }
}
