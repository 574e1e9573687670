import type { PoolClient } from '../servers/pool-client.ts';

/** How the gateway and the servers behind it are. */
export interface McpAdaptorStatus {
  running: boolean;
  /** The only way in, so far. */
  mode: 'http';
  port?: number;
  url?: string;
  upstreamCount: number;
  toolCount: number;
  upstreams: { name: string; status: PoolClient['status']; toolCount: number; error?: string }[];
}

/** What only sessions of an application see is left out. */
export function readMcpAdaptorStatus(
  url: string | undefined,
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
    mode: 'http',
    ...(url !== undefined && { port: Number(new URL(url).port), url }),
    upstreamCount: upstreams.length,
    toolCount: upstreams.reduce((sum, { toolCount }) => sum + toolCount, 0),
    upstreams,
  };
}
