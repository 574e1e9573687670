import { isRecord } from '#shared/json.ts';
import type { PoolClient } from './pool-client.ts';

/** The tools that an application's session may use in addition to the public ones. */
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

/**
 * Throws if the client is unavailable, or if it is scoped and the request lies outside an active execution
 * scope.
 */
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

/** Returns the URI of the view that renders a tool's result. */
export function readResourceUri(meta: unknown): unknown {
  if (!isRecord(meta)) return undefined;
  return (isRecord(meta.ui) ? meta.ui.resourceUri : undefined) ?? meta['ui/resourceUri'];
}
