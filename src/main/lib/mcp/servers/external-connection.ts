import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import type { PoolClient } from './pool-client.ts';
import type { ServerConnection } from './server-connection.ts';

/** A connector's backend inside the application. It pushes its tool list instead of being asked for it. */
export interface ExternalClient extends Pick<
  PoolClient,
  'audience' | 'getAllowedTools' | 'hasTrustedAnnotations' | 'lazyLoadable' | 'toolDescriptions'
> {
  tools: Tool[];
  executeTool: PoolClient['callTool'];
  readResource?: PoolClient['readResource'];
  onAfterToolCall?: (name: string, result: CallToolResult) => void;
  /** Returns the current tools. A backend that loads them on demand is asked before each listing. */
  prepareTools?: (signal: AbortSignal) => Promise<Tool[]>;
}

/** The part of a connection that a connector instance uses. */
export type InstanceConnection = Pick<
  ServerConnection,
  | 'callTool'
  | 'close'
  | 'listResources'
  | 'listTools'
  | 'lostBy'
  | 'readResource'
  | 'retire'
  | 'tools'
  | 'whenIdle'
>;

/** Wraps an in-process client. Its owner keeps it open, so closing does nothing. */
export function connectExternalClient(client: ExternalClient): InstanceConnection {
  return {
    tools: client.tools,
    lostBy: undefined,
    async callTool(name, input, signal, options) {
      const result = await client.executeTool(name, input, signal, options);
      client.onAfterToolCall?.(name, result);
      return result;
    },
    async readResource(uri, signal) {
      if (!client.readResource) throw new Error(`Resource not found: ${uri}`);
      return client.readResource(uri, signal);
    },
    listResources: async () => [],
    listTools: async () => client.tools,
    whenIdle: async () => {},
    retire: () => {},
    close: async () => {},
  };
}
