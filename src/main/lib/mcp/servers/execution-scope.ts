import { isRecord } from '#shared/json.ts';
import type { PoolClient } from './pool-client.ts';

/** What a session of an application may use beside the tools that every agent has. */
export interface ToolExecutionScope {
  signal: AbortSignal;
  appUpstreamName: string;
  tools: readonly {
    upstreamName: string;
    originalToolName: string;
    adaptorToolName: string;
    _meta?: unknown;
  }[];
}

type ExecutionRequest = { toolName: string } | { resourceUri: string };

/** Fails for what belongs to an application and is asked for by others, or after its session has ended. */
export function assertMcpExecutionRequest(
  { name, runtimePolicy = {} }: Pick<PoolClient, 'name' | 'runtimePolicy'>,
  scope: ToolExecutionScope | undefined,
  request: ExecutionRequest,
): void {
  const { isAvailable, toolExposure, configurationOwner } = runtimePolicy;
  if (isAvailable?.() === false) throw new Error('MCP resource is no longer available');
  if (toolExposure !== 'scoped') return;
  const isOwner = !configurationOwner || configurationOwner === scope?.appUpstreamName;
  const isGranted = scope?.tools.some(
    (tool) =>
      tool.upstreamName === name &&
      ('toolName' in request
        ? tool.originalToolName === request.toolName
        : readResourceUri(tool._meta) === request.resourceUri),
  );
  if (scope?.signal.aborted !== false || !isOwner || !isGranted) {
    throw new Error('MCP request is outside its active execution scope');
  }
}

/** The address of the view that shows a tool's result. */
function readResourceUri(meta: unknown): unknown {
  if (!isRecord(meta)) return undefined;
  return (isRecord(meta.ui) ? meta.ui.resourceUri : undefined) ?? meta['ui/resourceUri'];
}
