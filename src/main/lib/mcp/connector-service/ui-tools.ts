import { isRecord } from '#shared/json.ts';
import { readResourceUri } from '../servers/execution-scope.ts';
import type { PoolClient } from '../servers/pool-client.ts';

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

/** Returns every name of the tools whose results are shown in a view of their own. */
export function collectMcpUiToolNames(
  clients: readonly PoolClient[],
  subChatId: string | undefined,
  identitySdkAliases: boolean,
  rules: UiToolRules,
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
