import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { generateAdaptorToolName } from '../gateway/tool-registry.ts';
import { readResourceUri } from '../servers/execution-scope.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { ConnectorServiceError } from './service-error.ts';

/** The names under which a conversation can refer to a tool. */
export interface McpToolNames {
  adaptorName: string;
  qualifiedName: string;
  aliases: readonly string[];
}

/** What the application platform knows about tools with a user interface. */
export interface UiToolRules {
  getMcpToolNames: (
    client: PoolClient,
    toolName: string,
    options: { identitySdkAliases: boolean },
  ) => McpToolNames;
  /** Returns whether the application's surface, rather than a view, shows the tool's result. */
  isSurfaceTool: (subChatId: string | undefined, client: PoolClient, meta: object) => boolean;
}

interface IdentityUiDeps {
  rules?: UiToolRules;
  assertSubChatAccess: (subChatId: string) => void;
  /** Returns the tools of the conversation's own workbench. Throws `IDENTITY_WORKBENCH_NOT_BOUND` without one. */
  getSessionToolSource: (subChatId: string) => Promise<PoolClient | undefined>;
  getMcpUiClients: () => readonly PoolClient[];
}

const defaultRules: UiToolRules = {
  getMcpToolNames(client, toolName) {
    const adaptorName = generateAdaptorToolName(client, toolName);
    const qualifiedName = `mcp__${client.displayName ?? client.name}__${toolName}`;
    return { adaptorName, qualifiedName, aliases: [builtinToolPrefix + adaptorName] };
  },
  isSurfaceTool: () => false,
};

/** Returns every name of the tools whose results are shown in a view of their own. */
export function collectMcpUiToolNames(
  clients: readonly PoolClient[],
  subChatId: string | undefined,
  identitySdkAliases: boolean,
  rules: UiToolRules = defaultRules,
): string[] {
  const names = new Set<string>();
  for (const client of clients) {
    for (const { name, _meta: meta } of client.tools) {
      if (!isRecord(meta)) continue;
      const uri = readResourceUri(meta);
      const hasView = typeof uri === 'string' && uri.startsWith('ui://');
      const hasSurface =
        !hasView && !identitySdkAliases && rules.isSurfaceTool(subChatId, client, meta);
      if (!hasView && !hasSurface) continue;
      const forms = rules.getMcpToolNames(client, name, { identitySdkAliases });
      for (const form of [forms.adaptorName, ...forms.aliases, forms.qualifiedName])
        names.add(form);
    }
  }
  return Array.from(names);
}

/** Returns the names of the tools with a view that the conversation's agent can call. */
export async function getIdentityToolsWithUi(
  subChatId: string | undefined,
  deps: IdentityUiDeps,
): Promise<string[]> {
  const scope = requireChatIdentityScope();
  if (subChatId === undefined) {
    throw new ConnectorServiceError('IDENTITY_WORKBENCH_SESSION_UNAVAILABLE');
  }
  deps.assertSubChatAccess(subChatId);
  let source: PoolClient | undefined;
  try {
    source = await deps.getSessionToolSource(subChatId);
  } catch (error) {
    // Most conversations have no workbench of their own.
    if (!hasErrorCode(error, 'IDENTITY_WORKBENCH_NOT_BOUND')) throw error;
  }
  assertLocalIdentityScope(scope);
  const clients = [...(source ? [source] : []), ...deps.getMcpUiClients()];
  return collectMcpUiToolNames(clients, subChatId, true, deps.rules);
}
