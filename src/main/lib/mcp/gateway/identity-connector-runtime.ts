import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import {
  assertLocalIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type {
  BuiltinToolRegistry,
  HostToolCall,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { jsonDigest } from '#main/lib/system/digest.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { type ConnectorTool, listConnectorTools } from './connector-tools.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';

interface Parts {
  builtinTools: Pick<BuiltinToolRegistry, 'findTool' | 'getTools'>;
  pool: Pick<McpClientPool, 'instances' | 'target' | 'waitForTools'>;
  store: Pick<IdentityConnectorConfigStore, 'snapshot'>;
  log: CategoryLogger;
}

export interface ToolRequest {
  name: string;
  input: Record<string, unknown>;
  callId: string;
  signal: AbortSignal;
  headers: HostToolCall['headers'];
}

/** How long a list waits for servers that are just starting. */
const startingLimit = 5000;

/** The tools of a session: the built-in ones and those of the connectors that its identity has. */
export class IdentityConnectorRuntimeService {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  async list({ scope, agent }: CapabilityContext): Promise<Tool[]> {
    await waitForChatIdentityScope(scope);
    return runWithChatIdentityScope(scope, async () => {
      const builtin = await this.#parts.builtinTools.getTools(agent);
      await this.#parts.pool.waitForTools(scope, startingLimit);
      assertLocalIdentityScope(scope);
      return [...builtin, ...this.#enabledConnectorTools(scope).map(toListedTool)];
    });
  }

  /** Another one whenever the connectors of the identity offer something else. */
  digest(scope: LocalIdentityScope): string {
    return jsonDigest(this.#enabledConnectorTools(scope).map(toListedTool));
  }

  findConnectorTool(scope: LocalIdentityScope, name: string): ConnectorTool | undefined {
    return this.#connectorTools(scope).find((tool) => tool.name === name);
  }

  async call(session: CapabilityContext, request: ToolRequest): Promise<CallToolResult> {
    const { scope, agent } = session;
    const turn = agent.getRunningTurn();
    if (!turn) return refuseToolCall('MCP_CAPABILITY_DENIED');
    const signal = AbortSignal.any([turn.signal, request.signal]);
    try {
      await waitForChatIdentityScope(scope, signal);
      const result = await runWithChatIdentityScope(scope, () =>
        this.#run(session, turn.hostTurnId, { ...request, signal }),
      );
      // What was learned for one identity must not reach the next one.
      await waitForChatIdentityScope(scope, signal);
      return result;
    } catch (error) {
      const { name } = request;
      // The message may hold what a server has said, and that may be anything.
      this.#parts.log.warn('A tool call failed', { name, code: errorCode(error) });
      return refuseToolCall(describeFailure(error));
    }
  }

  async #run(
    { scope, agent }: CapabilityContext,
    turnId: string,
    { name, input, callId, signal, headers }: ToolRequest,
  ): Promise<CallToolResult> {
    const { chatId, subChatId } = agent;
    const { builtinTools, pool } = this.#parts;
    const builtin = await builtinTools.findTool(name, agent);
    if (builtin) {
      return builtin.run(input, { chatId, subChatId, turnId, callId, signal, headers });
    }
    const found = this.findConnectorTool(scope, name);
    if (!found) return refuseToolCall(`There is no tool "${name}" any more.`);
    if (!found.isEnabled) return refuseToolCall(describeDisabledTool(found));
    return pool.target(scope, found.connectorId).callTool(found.tool.name, input, signal);
  }

  #enabledConnectorTools(scope: LocalIdentityScope): ConnectorTool[] {
    return this.#connectorTools(scope).filter(({ isEnabled }) => isEnabled);
  }

  #connectorTools(scope: LocalIdentityScope): ConnectorTool[] {
    const { pool, store } = this.#parts;
    const instances = pool.instances(scope);
    if (instances.length === 0) return [];
    return listConnectorTools(instances, store.snapshot(scope).preferences);
  }
}

/** A refusal is an answer that the model can work with, never a failure of the protocol. */
export function refuseToolCall(message: string): CallToolResult {
  return { content: [{ type: 'text', text: message }], isError: true };
}

function toListedTool({ name, tool }: ConnectorTool): Tool {
  const { description, inputSchema, annotations } = tool;
  return { name, description, inputSchema, annotations };
}

function describeDisabledTool({ serverName, tool }: ConnectorTool): string {
  return `Tool "${tool.name}" from connector "${serverName}" is currently disabled by the user. Please inform the user that they can re-enable it in NuvikWork Settings > Connector tab. Do NOT retry this tool call.`;
}

function describeFailure(error: unknown): string {
  const { cause } = error as Error;
  return cause instanceof Error ? `${errorMessage(error)}: ${cause.message}` : errorMessage(error);
}
