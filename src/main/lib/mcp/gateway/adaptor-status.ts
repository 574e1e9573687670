import type { PoolClient } from '../servers/pool-client.ts';

/** The state of the gateway and of the upstreams behind it. */
export interface McpAdaptorStatus {
  running: boolean;
  /** "dual" while the IPC endpoint is up as well. */
  mode: 'dual' | 'http';
  socketPath?: string;
  port?: number;
  url?: string;
  upstreamCount: number;
  toolCount: number;
  upstreams: { name: string; status: PoolClient['status']; toolCount: number; error?: string }[];
}

/** Builds the status. Upstreams that exist only inside an execution scope are not counted. */
export function readMcpAdaptorStatus(
  { url, socketPath }: { url?: string; socketPath?: string },
  clients: readonly PoolClient[],
): McpAdaptorStatus {
  const upstreams = clients
    .filter(({ runtimePolicy }) => runtimePolicy?.toolExposure !== 'scoped')
    .map(({ name, status, tools, diagnosticFailure }) => ({
      name,
      status,
      toolCount: tools.length,
      ...(diagnosticFailure && { error: diagnosticFailure.message }),
    }));
  return {
    running: url !== undefined,
    ...(socketPath === undefined ? { mode: 'http' } : { mode: 'dual', socketPath }),
    ...(url !== undefined && { port: Number(new URL(url).port), url }),
    upstreamCount: upstreams.length,
    toolCount: upstreams.reduce((sum, { toolCount }) => sum + toolCount, 0),
    upstreams,
  };
}
