import {
  discoveryBudgetHeader,
  normalizeMcpToolDiscoveryBudget,
} from '#shared/mcp/discovery-budget.ts';

const INTERNAL_SESSION_ID_HEADER = 'x-internal-session-id';
const presentationHeader = 'x-internal-tool-discovery-presentation';

export interface McpAdaptorHeaderOptions {
  /** The gateway's HTTP access token. It is absent while the gateway is not running. */
  httpAuthToken: string | undefined;
  sessionId?: string;
  executionEnvironment?: string;
  safetyPlanSignature?: string;
  mcpToolDiscoveryPresentation?: string;
  mcpToolDiscoveryBudget?: unknown;
  mcpToolDiscoveryMode?: string;
}

/** Returns the headers with which an engine session reaches the host MCP gateway. */
export function buildMcpAdaptorHeaders(
  options: McpAdaptorHeaderOptions,
): Record<string, string> | undefined {
  if (!options.httpAuthToken) return undefined;
  const isSearch = options.mcpToolDiscoveryPresentation === 'search';
  const budget = isSearch
    ? normalizeMcpToolDiscoveryBudget(options.mcpToolDiscoveryBudget)
    : undefined;
  const headers = {
    'x-api-key': options.httpAuthToken,
    [INTERNAL_SESSION_ID_HEADER]: options.sessionId,
    'x-internal-execution-env': options.executionEnvironment,
    'x-internal-safety-plan': options.safetyPlanSignature,
    [presentationHeader]: options.mcpToolDiscoveryPresentation,
    [discoveryBudgetHeader]: budget && JSON.stringify(budget),
    'x-internal-tool-discovery-mode': options.mcpToolDiscoveryMode,
  };
  return Object.fromEntries(
    Object.entries(headers).filter((entry): entry is [string, string] => Boolean(entry[1])),
  );
}

/** Returns whether the header says how tools are presented, which concerns only this machine. */
export function isMcpDiscoveryPresentationHeader(name: string): boolean {
  return [presentationHeader, discoveryBudgetHeader].includes(name.toLowerCase());
}
