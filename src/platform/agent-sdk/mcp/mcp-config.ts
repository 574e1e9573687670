import type { Transport } from '@modelcontextprotocol/client';

/** Where the tools of a server come from. */
export type McpServerConfig =
  | { type: 'http'; url: string; headers?: Record<string, string> }
  | { type: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
  /** A server object of this process. */
  | { type: 'in-process'; server: { connect: (transport: Transport) => Promise<void> } };

export interface McpServerStatus {
  name: string;
  status: 'connected' | 'failed';
  error?: string;
}
