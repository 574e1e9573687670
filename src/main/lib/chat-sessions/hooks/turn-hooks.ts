import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createEngineProfileHookRuntime } from '#main/lib/agent-engines/engine-startup/hook-runtime.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { isDeletionGuarded } from '#main/lib/host-tools/host-tools.ts';
import { createHostSafeDeleteHookFactory } from '#main/lib/host-tools/safe-delete/safe-delete-hook.ts';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { isAwarenessEffectivelyEnabled } from '#main/lib/memory/awareness-settings.ts';
import { createProfileHooks, getProfileHooks } from '#main/lib/permissions/hooks/hooks.ts';
import type {
  HookFactory,
  HookFactoryContext,
  HookFactoryOutput,
} from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { UserHookRunner } from '#main/lib/permissions/hooks/user/user-hook-runner.ts';
import {
  getUserHookSettings,
  prepareEngineUserSettingsHooks,
} from '#main/lib/permissions/hooks/user/user-hooks.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import {
  createRuntimeRelocationPathGuardHookFactory,
  readRuntimeRelocation,
} from '../environment/relocation.ts';
import { rebuildMainSessionAwarenessReminder } from '../prompt/main-session-awareness.ts';
import { buildLazyToolReminder } from '../prompt/lazy-tool-list.ts';
import type { TurnExtensions } from '../turns/turn-extensions.ts';
import { createAgentForegroundHookFactory } from './agent-foreground-hook.ts';
import {
  createAppSkillCompatHookFactory,
  createAwarenessCompactHookFactory,
  createMcpAnalysisToolContextHookFactory,
  createMcpLazyToolGuidanceHookFactory,
} from './context-hooks.ts';
import { createHookFactoryContext, type HookedSession } from './hook-context.ts';
import { createHookObserver } from './observed-events.ts';
import { createVmHookFactory } from './workspace-hooks.ts';

const userHookRunners = new Map<string, UserHookRunner>();

function listHookFactories({ chatId, subChatId }: HookFactoryContext): HookFactory[] {
  const scope = requireChatIdentityScope();
  const relocation = readRuntimeRelocation(chatId);
  return [
    ...(relocation ? [createRuntimeRelocationPathGuardHookFactory(relocation)] : []),
    createAgentForegroundHookFactory(),
    createHostSafeDeleteHookFactory(isDeletionGuarded),
    createAppSkillCompatHookFactory(),
    createVmHookFactory((subChatId) => activeSkillDirectoryStore.getDirectories(subChatId)),
    createAwarenessCompactHookFactory({
      isEnabled: isAwarenessEffectivelyEnabled,
      buildReminder: () =>
        runWithChatIdentityScope(scope, () => rebuildMainSessionAwarenessReminder(subChatId)),
    }),
    createMcpLazyToolGuidanceHookFactory(buildLazyToolList),
    createMcpAnalysisToolContextHookFactory({
      listAnalysisUpstreams: () =>
        getMcpRuntime().listConnectorTools(
          AppProfile.policy.list('connectors.mcpAnalysisConnectorIds'),
        ),
      listAnalysedCommands: () => runWithChatIdentityScope(scope, listAnalysedCommands),
    }),
  ];
}

/** Returns the command-line tools of the connectors whose calls the profile wants to be analysed. */
function listAnalysedCommands(): string[] {
  const ready = getConnectorMarkets().managedCli.listReady();
  return ready.flatMap(({ config: { serverName, executionMode, command }, manifest }) => {
    const kind = executionMode === 'managed_mcp_proxy' ? 'mcp' : 'http';
    const ids = AppProfile.policy.list(`connectors.${kind}AnalysisConnectorIds`);
    return ids.includes(serverName) ? [command, manifest.runtime.logicalCommand] : [];
  });
}

async function buildLazyToolList({ subChatId }: HookFactoryContext): Promise<string> {
  return buildLazyToolReminder(getMcpRuntime().getDeferredServices(subChatId));
}

/** Returns a session's built-in hooks, and then the user's. They last until `closed` fires. */
export function openSessionHooks(session: HookedSession): HookFactoryOutput[] {
  const { subChatId, cwd, closed } = session;
  const context = createHookFactoryContext(session);
  const runner = prepareEngineUserSettingsHooks({ subChatId, cwd });
  userHookRunners.set(subChatId, runner);
  closed.addEventListener('abort', () => {
    if (userHookRunners.get(subChatId) === runner) userHookRunners.delete(subChatId);
  });
  return [...listHookFactories(context).map((factory) => factory(context)), runner.toSdkHooks()];
}

/** Prepares the organisation's hooks for a session. The host calls them for every engine. */
export function openProfileHookRuntime() {
  const adapter = {
    getRequiredHookEvents: (configuration: ProfileHttpHooks) => Object.keys(configuration),
    createInitializationSignature: canonicalJsonDigest,
    createEngineRegistrations: (
      _configuration: ProfileHttpHooks,
      environment: NodeJS.ProcessEnv,
    ) => ({
      open: () => createProfileHooks(environment),
    }),
  };
  return createEngineProfileHookRuntime(adapter, AppProfile.agent.hooks(), undefined, {});
}

/** Reads the hooks before each turn, so that a change replaces the conversation's runtime. */
export function registerTurnHooks({ consumers, policies, scopes }: TurnExtensions): void {
  policies.register(async (policy) => {
    const { hooks } = await getUserHookSettings().reload();
    return {
      ...policy,
      hooksRevision: canonicalJsonDigest([openProfileHookRuntime().signature, hooks]),
    };
  });
  consumers.register(createHookObserver(getProfileHooks));
  scopes.register(
    ({ subChatId }) =>
      () =>
        userHookRunners.get(subChatId)?.observeTurnEnd(),
  );
}
