import type { ReadResourceResult } from '@modelcontextprotocol/client';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { toToolCallResult } from '#main/lib/apps/host/tool-protocol.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { generateAdaptorToolName } from '#main/lib/mcp/gateway/tool-registry.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { WorkbenchOffer } from '#platform/app-runtime/workbench/protocol.ts';
import { CodedError } from '#shared/errors.ts';
import type { ExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { readPackageDocument } from '../packages/page-documents.ts';
import type { WorkbenchPackage } from '../packages/types.ts';
import { bindMessageWorkspace } from './message-workspace.ts';
import type { PackageProcess } from './package-process.ts';
import type { ActiveWorkbench } from './types.ts';

interface Options {
  readonly scope: LocalIdentityScope;
  readonly workbench: WorkbenchPackage;
  readonly revision: string;
  readonly serverName: string;
  readonly offer: WorkbenchOffer;
  readonly process?: PackageProcess;
  readonly reachesServers: boolean;
  readonly readWorkspace: (subChatId: string) => Promise<ExecutionWorkspaceContext | undefined>;
  readonly isCurrent: () => boolean;
  readonly onToolCalled?: (subChatId: string, toolName: string) => void;
}

/** Returns the tools and pages of a package as the gateway and the frames of views take them. */
export function createPackageClient(options: Options): PoolClient {
  const { scope, workbench, revision, serverName, offer, process, reachesServers } = options;
  const { id, name } = workbench.manifest;
  return {
    name: serverName,
    displayName: name,
    source: 'nkapp',
    status: 'connected',
    lastUpdated: Date.now(),
    isExternal: true,
    // The process is confined, so a tool that says that it only reads can at most change the package's own records.
    hasTrustedAnnotations: !reachesServers,
    getToolTitle: (toolName) => offer.tools.find((tool) => tool.name === toolName)?.title,
    audience: notGuests,
    lazyLoadable: false,
    runtimeOwner: 'app-runtime',
    appRuntimeIdentity: { appId: id, installationId: id, packageRevision: revision },
    vadavorId: id,
    isHostManaged: workbench.source === 'builtin',
    runtimePolicy: { isAvailable: options.isCurrent },
    tools: offer.tools,
    callTool: (toolName, input, signal, { cwd, subChatId = '', onProgress } = {}) =>
      runWithChatIdentityScope(scope, async () => {
        if (!process || !offer.tools.some((tool) => tool.name === toolName)) {
          throw new CodedError('IDENTITY_WORKBENCH_TOOL_UNAVAILABLE');
        }
        // The package learns from the host, and not from its page, for whom it works.
        const given = { ...input, sessionId: subChatId, ...(cwd && { workspace: cwd }) };
        let progress = 0;
        options.onToolCalled?.(subChatId, toolName);
        const call = {
          requester: name,
          subChatId,
          toolName: toEngineToolName({ name: serverName, displayName: name }, toolName),
          input,
          signal,
          onProgress: (chunk: unknown) =>
            onProgress?.({
              progress: ++progress,
              ...(typeof chunk === 'string' && { message: chunk.slice(0, 1000) }),
            }),
        };
        const request = { name: toolName, input: given, cwd, subChatId };
        const result = await process.call('tools.call', request, call);
        return toToolCallResult({ name: toolName, resultFormat: 'mcp' }, result);
      }),
    handleAppMessage: ({ subChatId, sourceId, type, data }) =>
      runWithChatIdentityScope(scope, async () => {
        if (!process || !offer.takesMessages) {
          throw new CodedError('IDENTITY_WORKBENCH_NOT_READY');
        }
        const context = await options.readWorkspace(subChatId);
        const bound = bindMessageWorkspace({ type, data }, context);
        const message = { sessionId: subChatId, type, data: bound, sourceId, context };
        return process.request('views.message', message);
      }),
    ...(process && { writePageLog: (line) => process.writePageLog(line) }),
    readResource: (uri, signal) =>
      runWithChatIdentityScope(scope, async () => {
        signal.throwIfAborted();
        const content = await readPackageResource(uri, options);
        signal.throwIfAborted();
        return { contents: [{ uri, ...content }] };
      }),
  };
}

/** Returns a function that finds a package's own name of a tool by the name that engines use. */
export function createToolNameLookup({
  client: { name, displayName },
  offer,
}: Pick<ActiveWorkbench, 'client' | 'offer'>): (toolName: string) => string | undefined {
  const names = offer.tools.flatMap((tool) => [
    [toEngineToolName({ name, displayName }, tool.name), tool.name] as const,
    // While something else is displayed under the same name, the name of the server takes its place.
    [toEngineToolName({ name }, tool.name), tool.name] as const,
  ]);
  const known = new Map(names);
  return (toolName) => known.get(toolName);
}

function toEngineToolName(
  client: Pick<PoolClient, 'name' | 'displayName'>,
  toolName: string,
): string {
  return builtinToolPrefix + generateAdaptorToolName(client, toolName);
}

type ResourceContent = Pick<
  Extract<ReadResourceResult['contents'][number], { text: string }>,
  'text' | 'mimeType' | '_meta'
>;

async function readPackageResource(
  uri: string,
  { workbench, offer, process }: Options,
): Promise<ResourceContent> {
  const [plainUri = ''] = uri.split('?', 1);
  const { directory, config, manifest, allowedOrigins } = workbench;
  const { staticUi } = config;
  // Sites of other origins appear only if both the package and the market name them.
  const signedIn = manifest.authenticatedFrames?.map(({ sessionOrigin }) => sessionOrigin) ?? [];
  const frameDomains = [...offer.origins, ...signedIn].filter((it) => allowedOrigins.includes(it));
  const _meta = { ui: { csp: { frameDomains } } };
  if (staticUi?.resourceUris.includes(plainUri)) {
    return {
      text: await readPackageDocument(directory, staticUi.entry),
      mimeType: 'text/html',
      _meta,
    };
  }
  const resource = offer.resources.find((known) => known.uri === plainUri);
  if (!resource) throw new CodedError('IDENTITY_WORKBENCH_RESOURCE_DENIED');
  const { file, mimeType = 'text/html' } = resource;
  const text =
    file === undefined
      ? await process?.request('resources.read', { uri: plainUri })
      : await readPackageDocument(directory, file);
  if (typeof text !== 'string') throw new CodedError('IDENTITY_WORKBENCH_RESOURCE_DENIED');
  return { text, mimeType, _meta };
}
