/** The states that pages and embedded applications have a label for. */
export const mcpServerStatuses = [
  'connected',
  'ready',
  'failed',
  'needs-auth',
  'pending',
  'discovering',
  'unhealthy',
  'needs-setup',
] as const;

export type McpServerStatus = (typeof mcpServerStatuses)[number];

/** The short state of a connector, without its configuration. */
export interface McpServerState {
  name: string;
  status: McpServerStatus;
  tools: string[];
  error?: string;
  isBuiltin: boolean;
  /** In epoch milliseconds. */
  lastUpdated: number;
  hasAuthToken: boolean;
  /** True once repeated failures have stopped automatic sign-ins. */
  authLoopBlocked?: boolean;
}

export interface McpStatusSnapshot {
  servers: McpServerState[];
  /** Grows with every change, so that a listener can drop a snapshot that it has already seen. */
  version: number;
}
