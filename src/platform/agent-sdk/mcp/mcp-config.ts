import type { Transport } from '@modelcontextprotocol/client';

interface OwnServer {
  /** The server asks for permission itself, so `canUseTool` is not called for its tools. */
  authorizesCalls?: boolean;
}

/** Describes how to reach an MCP server. */
export type McpServerConfig =
  | ({ type: 'http'; url: string; headers?: Record<string, string> } & OwnServer)
  | { type: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
  /** The server runs in this process. */
  | ({
      type: 'in-process';
      server: { connect: (transport: Transport) => Promise<void> };
    } & OwnServer);

export interface McpServerStatus {
  name: string;
  status: 'connected' | 'failed';
  error?: string;
}
