import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpApps } from '#main/lib/mcp/apps/mcp-apps.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { readInteractionDenial } from '#main/lib/permissions/interactions/tool-denial.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { buildExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { workbenchRegistry } from '../packages/registry.ts';
import type { WorkbenchRuntimePort } from '../packages/types.ts';
import { executeInIframeByOrigin, listInjectableOrigins } from './frame-scripts.ts';
import { fetchForPackage, fetchOpenApi } from './host-requests.ts';
import type { ActiveCall, PackageIdentity, RuntimeServices } from './package-process.ts';
import { describePackageRequest } from './package-request.ts';
import { RovodizEdkHookRegistry } from './sdk-hooks.ts';
import { IdentityWorkbenchRuntime } from './workbench-runtime.ts';

const log = createCategoryLogger('Workbenches');

export const rovodizEdkHookRegistry = new RovodizEdkHookRegistry(log);

let current: { scope: LocalIdentityScope; runtime: IdentityWorkbenchRuntime } | undefined;
let stopFollowing: Dispose | undefined;

/** Returns the running packages of the operation's identity. They end when that identity leaves. */
export function getIdentityWorkbenchRuntime(): IdentityWorkbenchRuntime {
  const scope = requireChatIdentityScope();
  if (current && isSameIdentityScope(current.scope, scope)) return current.runtime;
  endCurrent();
  current = { scope, runtime: createRuntime(scope) };
  stopFollowing ??= onIdentityChanged(getAuthManagerV2(), endCurrent);
  return current.runtime;
}

/** Ends all packages. The next use starts them again. */
export async function stopIdentityWorkbenchRuntimes(): Promise<void> {
  stopFollowing?.();
  stopFollowing = undefined;
  const runtime = current?.runtime;
  current = undefined;
  await runtime?.dispose();
}

/** What installations need of running packages. */
export const workbenchRuntimePort: WorkbenchRuntimePort = {
  teardownVadavorRuntime: (vadavorId, options) =>
    getIdentityWorkbenchRuntime().teardown(vadavorId, options),
  activate: (config) => getIdentityWorkbenchRuntime().activate(config),
};

function endCurrent(): void {
  const runtime = current?.runtime;
  current = undefined;
  runtime?.dispose().catch((error: unknown) => {
    log.warn('Failed to end the workbenches of an identity', { error: errorMessage(error) });
  });
}

function createRuntime(scope: LocalIdentityScope): IdentityWorkbenchRuntime {
  const { pool } = getMcpRuntime();
  return new IdentityWorkbenchRuntime({
    scope,
    registry: workbenchRegistry,
    clients: pool.applications,
    isServerNameTaken: (name) => pool.get(scope, name) !== undefined,
    hooks: rovodizEdkHookRegistry,
    dataDirectory: pathManager.getIdentityWorkbenchRoots(scope.identityKey).userDataPath,
    programs: path.join(applicationDirectory(), 'dist/uvt-runtime'),
    services: createServices(),
    readWorkspace,
    log,
  });
}

function createServices(): RuntimeServices {
  const manager = getAuthManagerV2();
  const fetch = getNetworkRuntime().getFetch();
  return {
    confirm,
    fetchOpenApi: (request, policy) =>
      fetchOpenApi(request, policy, {
        fetch,
        getBaseUrl: () => manager.getOpenApiSessionContext().apiOrigin ?? getOpenApiBaseUrl(),
        getAccessToken: () => manager.ensureFreshAccessToken({}),
      }),
    fetchWeb: (request, { network }) => fetchForPackage(request, network, fetch),
    executeInFrames: (owner, origin, code) =>
      executeInIframeByOrigin(origin, code, describeFrames(owner)),
    listFrameOrigins: (owner) => listInjectableOrigins(describeFrames(owner)),
  };
}

function describeFrames({ vadavorId, serverName }: PackageIdentity) {
  const { workbench, offer } = getIdentityWorkbenchRuntime().find(vadavorId) ?? {};
  const allowed = workbench?.allowedOrigins ?? [];
  return {
    origins: (offer?.origins ?? []).filter((origin) => allowed.includes(origin)),
    listFrames: () => windowManager.getAll().flatMap(({ page }) => page.embeddedFrames()),
    isOwnView: (address: string) => getMcpApps().views.isViewOf(serverName, address),
    log,
  };
}

/** Asks the user in the conversation, in the words of the package. The request names the package. */
async function confirm(
  { subChatId, toolName, toolUseId, input, signal, requester }: ActiveCall,
  payload: unknown,
): Promise<{ approved: boolean; message?: string }> {
  const turn = getMcpRuntime().findAgentSession(subChatId)?.agent.getRunningTurn();
  const settlement = await runtimeInteractionCoordinator.ask(
    {
      kind: 'confirmation',
      interactionId: toolUseId,
      subChatId,
      toolName,
      toolInput: input,
      surfaceDetails: describePackageRequest({ requester, input }, payload),
      ...(turn && { approvals: turn.policy.approvals }),
    },
    signal,
  );
  const denial = readInteractionDenial(settlement);
  return denial ? { approved: false, message: denial.message } : { approved: true };
}

async function readWorkspace(subChatId: string) {
  const { chat } = getSubChatRecord(subChatId) ?? {};
  if (!chat) return undefined;
  return buildExecutionWorkspaceContext({
    chatId: chat.id,
    subChatId,
    cwd: chat.worktreePath ?? '',
  });
}
