import type { Tool } from '@modelcontextprotocol/client';
import { isRecord } from '#shared/json.ts';
import type { PoolClient } from '../servers/pool-client.ts';

/** "app" stands for the views that a server shows to the user. */
export type ToolAudience = 'model' | 'app';

/** The names of the tools that the user has switched off, by server. */
export type DisabledTools = ReadonlyMap<string, readonly string[]>;

/** Returns whether the tool's metadata admits the audience. Malformed metadata hides the tool. */
export function isToolVisibleToAudience(
  { _meta: meta }: Pick<Tool, '_meta'>,
  audience: ToolAudience,
): boolean {
  if (!isRecord(meta) || !Object.hasOwn(meta, 'ui')) return true;
  const { ui } = meta;
  if (!isRecord(ui)) return false;
  if (!Object.hasOwn(ui, 'visibility')) return true;
  const { visibility } = ui;
  return (
    Array.isArray(visibility) &&
    visibility.includes(audience) &&
    visibility.every((name) => name === 'model' || name === 'app')
  );
}

/** Returns whether an application view may call the tool. This check is stricter than the catalogue's. */
export function isToolVisibleToMcpApp(tool: Pick<Tool, '_meta'> | undefined): boolean {
  if (!tool) return false;
  const { _meta: meta } = tool;
  if (meta !== undefined && !isRecord(meta)) return false;
  const visibility = isRecord(meta?.ui) ? meta.ui.visibility : undefined;
  const isRepeated = Array.isArray(visibility) && new Set(visibility).size < visibility.length;
  return !isRepeated && isToolVisibleToAudience(tool, 'app');
}

/** Returns the upstream's tools that agents may see. `appUpstreamName` names the session's application. */
export async function getVisibleToolsForMcpBinding(
  upstream: PoolClient,
  disabled: DisabledTools,
  appUpstreamName?: string,
): Promise<Tool[]> {
  if (!isReachable(upstream, appUpstreamName)) return [];
  const allowed = (await upstream.getAllowedTools?.()) ?? upstream.tools;
  return selectVisible(upstream, allowed, disabled);
}

/**
 * Returns the visible tools without waiting. While the allowed tools are unknown, a connector shows none and any
 * other upstream shows all.
 */
export function getVisibleToolsForMcpBindingSync(
  upstream: PoolClient,
  disabled: DisabledTools,
  appUpstreamName?: string,
): Tool[] {
  if (!isReachable(upstream, appUpstreamName)) return [];
  const allowed = upstream.getAllowedTools?.() ?? upstream.tools;
  if (!(allowed instanceof Promise)) return selectVisible(upstream, allowed, disabled);
  // The catalogue, which waits for the list, reports a failure as an unavailable source.
  allowed.catch(() => {});
  return selectVisible(upstream, upstream.identityBinding ? [] : upstream.tools, disabled);
}

function isReachable(
  { name, appRuntimeToolExposure, runtimePolicy = {} }: PoolClient,
  appUpstreamName: string | undefined,
): boolean {
  const { isAvailable, toolExposure, configurationOwner } = runtimePolicy;
  if (isAvailable?.() === false) return false;
  if (appRuntimeToolExposure === 'own-sessions' && name !== appUpstreamName) return false;
  if (toolExposure !== 'scoped') return true;
  return (
    appUpstreamName !== undefined && (configurationOwner ?? appUpstreamName) === appUpstreamName
  );
}

function selectVisible(
  { name, runtimeOwner }: PoolClient,
  tools: readonly Tool[],
  disabled: DisabledTools,
): Tool[] {
  // The user's switches apply to connectors, not to an application's own tools.
  const switchedOff = runtimeOwner ? [] : (disabled.get(name) ?? []);
  return tools.filter(
    (tool) => !switchedOff.includes(tool.name) && isToolVisibleToAudience(tool, 'model'),
  );
}
