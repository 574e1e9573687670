import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CliServerConfig } from '#main/lib/mcp/connector-service/cli/cli-config.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { openCliIdentityTicketOwner } from '#main/lib/mcp/oauth/cli-identity-tickets.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import { CliConnectorProxyService, type ServerLease } from './connector-proxy.ts';

let proxy: CliConnectorProxyService | undefined;

/**
 * Lets a run of a connector's tool reach the connector's server. The environment is empty if the connector has none. Must
 * be called in the identity scope of the run.
 */
export function openServerLease(config: CliServerConfig, call: HostToolCall): Promise<ServerLease> {
  proxy ??= createProxy();
  return proxy.openLease(config, requireChatIdentityScope(), call);
}

export function closeServerLeases(serverName: string): void {
  proxy?.closeServerLeases(serverName);
}

function createProxy(): CliConnectorProxyService {
  const { identityConnectorConfigOwner: store, authorizations, service } = getMcpRuntime();
  const { power } = getShell();
  return new CliConnectorProxyService({
    store,
    authorizations,
    bindings: service.cliBindings,
    tickets: openCliIdentityTicketOwner({ onResumed: (listener) => power.onResumed(listener) }),
    getDisabledTools: (scope) => service.disabledTools.getDisabledConnectorTools(scope),
    findTrace: (turn) => agentTraceService.findTrace(turn),
    fetch: getNetworkRuntime().getFetch(),
    log: createCategoryLogger('CliConnectors'),
  });
}
