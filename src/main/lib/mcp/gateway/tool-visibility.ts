import type { Tool } from '@modelcontextprotocol/client';
import { isRecord } from '#shared/json.ts';
import type { PoolClient } from '../servers/pool-client.ts';

/** "app": the views that a server shows to people. */
export type ToolAudience = 'model' | 'app';

/** The names of the tools that the user has switched off, by server. */
export type DisabledTools = ReadonlyMap<string, readonly string[]>;

/** Whether the server has made the tool for them. Whatever it says in another way than agreed hides it. */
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

/** The same for a call that comes from such a view, which has to be beyond doubt. */
export function isToolVisibleToMcpApp(tool: Pick<Tool, '_meta'> | undefined): boolean {
  if (!tool) return false;
  const { _meta: meta } = tool;
  if (meta !== undefined && !isRecord(meta)) return false;
  const visibility = isRecord(meta?.ui) ? meta.ui.visibility : undefined;
  const isRepeated = Array.isArray(visibility) && new Set(visibility).size < visibility.length;
  return !isRepeated && isToolVisibleToAudience(tool, 'app');
}

/** The tools of a server that agents get; `appUpstreamName` names the application for which they work. */
export async function getVisibleToolsForMcpBinding(
  upstream: PoolClient,
  disabled: DisabledTools,
  appUpstreamName?: string,
): Promise<Tool[]> {
  if (!isReachable(upstream, appUpstreamName)) return [];
  const allowed = (await upstream.getAllowedTools?.()) ?? upstream.tools;
  return selectVisible(upstream, allowed, disabled);
}

/** The same at once. What a connector allows has to be known for that; an application's server shows all. */
export function getVisibleToolsForMcpBindingSync(
  upstream: PoolClient,
  disabled: DisabledTools,
  appUpstreamName?: string,
): Tool[] {
  if (!isReachable(upstream, appUpstreamName)) return [];
  const allowed = upstream.getAllowedTools?.() ?? upstream.tools;
  const unknown = upstream.identityBinding ? [] : upstream.tools;
  return selectVisible(upstream, allowed instanceof Promise ? unknown : allowed, disabled);
}

function isReachable(
  { runtimePolicy = {} }: PoolClient,
  appUpstreamName: string | undefined,
): boolean {
  const { isAvailable, toolExposure, configurationOwner } = runtimePolicy;
  if (isAvailable?.() === false) return false;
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
  // An application's own tools are no connector that could be switched off.
  const switchedOff = runtimeOwner ? [] : (disabled.get(name) ?? []);
  return tools.filter(
    (tool) => !switchedOff.includes(tool.name) && isToolVisibleToAudience(tool, 'model'),
  );
}
