import type { Transport } from '@modelcontextprotocol/client';

/** Describes how to reach an MCP server. */
export type McpServerConfig =
  | {
      type: 'http';
      url: string;
      headers?: Record<string, string>;
      /** The server asks for permission itself, so `canUseTool` is not called for its tools. */
      authorizesCalls?: boolean;
    }
  | { type: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
  /** The server runs in this process. */
  | { type: 'in-process'; server: { connect: (transport: Transport) => Promise<void> } };

export interface McpServerStatus {
  name: string;
  status: 'connected' | 'failed';
  error?: string;
}
