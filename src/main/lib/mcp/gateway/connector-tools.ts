import type { Tool } from '@modelcontextprotocol/client';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import type { ConnectorPreferences } from '#shared/mcp/connector.ts';
import type { ConnectorInstance } from '../servers/connector-instance.ts';

/** A tool of a connector under the name by which the agent knows it. */
export interface ConnectorTool {
  name: string;
  connectorId: string;
  serverName: string;
  tool: Tool;
  /** False when the user has switched it off. */
  isEnabled: boolean;
}

/** What models accept, less what stands in front of every name of ours. */
const maxNameLength = 128 - 'mcp__nk-builtin__'.length;

/** The tools that the servers offer to a model, each name once. */
export function listConnectorTools(
  instances: readonly Pick<ConnectorInstance, 'record' | 'status' | 'tools'>[],
  { connectorDisabledTools }: ConnectorPreferences,
): ConnectorTool[] {
  const tools = instances
    // One that has failed comes back when it is called.
    .filter(({ status }) => status !== 'needs-auth')
    .flatMap(({ record, tools: offered }) => {
      const { connectorId, name: serverName } = record;
      const disabled = connectorDisabledTools[connectorId] ?? [];
      return offered.filter(isToolVisibleToModel).map((tool) => ({
        name: generateAdaptorToolName(serverName, tool.name),
        connectorId,
        serverName,
        tool,
        isEnabled: !disabled.includes(tool.name),
      }));
    });
  return Array.from(new Map(tools.map((tool) => [tool.name, tool])).values());
}

/** Where the names have to be changed for the model, a digest keeps them apart from similar ones. */
export function generateAdaptorToolName(serverName: string, toolName: string): string {
  const exact = `${serverName}__${toolName}`;
  const name = [serverName, toolName].map(toWord).join('__');
  if (name === exact && name.length <= maxNameLength) return name;
  const digest = sha256Hex(JSON.stringify([serverName, toolName])).slice(0, 8);
  return `${name.slice(0, maxNameLength - digest.length - 1)}_${digest}`;
}

/** Some tools are there only for the views that a server shows to people. */
function isToolVisibleToModel({ _meta }: Pick<Tool, '_meta'>): boolean {
  if (!_meta || !('ui' in _meta)) return true;
  const { ui } = _meta;
  if (!isRecord(ui)) return false;
  if (!('visibility' in ui)) return true;
  const { visibility } = ui;
  return (
    Array.isArray(visibility) &&
    visibility.includes('model') &&
    visibility.every((audience) => audience === 'model' || audience === 'app')
  );
}

function toWord(text: string): string {
  return text.replaceAll(/[^\w-]+/g, '-').replaceAll(/^-+|-+$/g, '') || 'server';
}
