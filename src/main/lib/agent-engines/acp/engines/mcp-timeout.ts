import type { EngineMcpServer } from '../../events/engine-session.ts';

/** Returns the time limit of a server's tool calls. The default is a day, because a call may wait for the user. */
export function mcpTimeoutMs(server?: EngineMcpServer): number {
  return server?.timeout ?? 24 * 60 * 60 * 1000;
}
