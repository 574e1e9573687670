import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CustomMcpConfigAccess } from './custom-mcp-config.ts';

/** Removes the "gatewayDiagnostics" field that older versions stored with a connector. A failure is only logged. */
export async function stripGatewayDiagnosticsFromCustomMcp(
  customConfig: CustomMcpConfigAccess,
  log: CategoryLogger,
): Promise<void> {
  try {
    const config = customConfig.readCustomMcpConfigSync();
    const stale = Object.entries(config.mcpServers ?? {}).filter(
      ([, server]) => 'gatewayDiagnostics' in server,
    );
    if (stale.length === 0) return;
    for (const [, server] of stale) delete server.gatewayDiagnostics;
    await customConfig.writeCustomMcpConfig(config);
    const servers = stale.map(([name]) => name);
    log.info('Stripped stale gatewayDiagnostics from custom MCP config', {
      count: servers.length,
      servers,
    });
  } catch (error) {
    log.warn('Failed to strip gatewayDiagnostics from custom MCP config', {
      error: errorMessage(error),
    });
  }
}
