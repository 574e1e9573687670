import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { registerKpwLogoutPreparation } from '#main/auth/web-sessions/kpw-cleanup.ts';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { decideConnectorAccess } from '#main/lib/mcp/access/access-policy.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { registerAccountCommand } from '#main/lib/permissions/account-commands.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { registerCliTransport } from '../road/transports.ts';
import { endWithIdentity } from '../service-tools/create-service-tool.ts';
import { ServiceTool } from '../service-tools/service-tool.ts';
import { type CommandLineToolOwner, commandLineToolsChanged } from '../tool-owner.ts';
import { createKpwAccountMode, type KpwAccountMode } from './account-mode.ts';
import { trackKpwAction } from './execution/action-tracking.ts';
import { clearKpwAuth, getKpwManagedAuthRuntimeSnapshot } from './execution/managed-auth.ts';
import { isKpwSilentAccessEnabled, onKpwSilentAccessChanged } from './execution/silent-access.ts';
import { createKpwService } from './kpw-service.ts';
import { getKpwRelease } from './release.ts';
import { createKpwSkills, kpwMultiSkillPrompt } from './skills.ts';

const log = createCategoryLogger('CliConnectors');

interface KpwTool {
  tool: ServiceTool;
  mode: KpwAccountMode;
}

let kpw: KpwTool | undefined;

/** Returns the workspace's command-line tool, or undefined if this build has no release of it. */
function getKpwTool(): KpwTool | undefined {
  return (kpw ??= createKpwTool());
}

function createKpwTool(): KpwTool | undefined {
  const release = getKpwRelease();
  if (!release) return undefined;
  const { identityConnectorConfigOwner: store, executionPolicy } = getMcpRuntime();
  const mode = createKpwAccountMode();
  const skills = createKpwSkills(release);
  const identitiesWithCurrentSkills = new Set<string>();
  const tool = new ServiceTool({
    id: 'kpw:cli',
    command: 'kpw',
    getTexts: () => ({
      name: t('connector.builtin.kpw'),
      description: t('connector.builtin.kpw.text'),
    }),
    program: release.program,
    skill: skills,
    service: createKpwService({
      mode,
      async updateTool() {
        await release.program.ensure();
        const { identityKey } = requireChatIdentityScope();
        if (identitiesWithCurrentSkills.has(identityKey)) return;
        identitiesWithCurrentSkills.add(identityKey);
        skills.update().catch((error: unknown) => {
          log.warn('Failed to update the skills of kpw', { error: errorMessage(error) });
        });
      },
      localProfile: {
        isAllowed: () =>
          store.preference(requireChatIdentityScope(), 'kpwProfileAuth')?.allowed === true,
        allow: (allowed) =>
          store.setPreference(requireChatIdentityScope(), 'kpwProfileAuth', {
            version: 2,
            allowed,
          }),
      },
    }),
    state: {
      read() {
        const isEnabled = store.preference(requireChatIdentityScope(), 'kpwEnabled');
        return isEnabled === undefined ? 'absent' : isEnabled ? 'on' : 'off';
      },
      write(state) {
        const isEnabled = state === 'absent' ? undefined : state === 'on';
        store.setPreference(requireChatIdentityScope(), 'kpwEnabled', isEnabled);
        if (state === 'absent') mode.forgetChoice();
      },
    },
    getDirectory: (identityKey) => pathManager.getSdkResourceDir('kpw', identityKey),
    createEnvironment: buildEngineProcessEnv,
    isAllowed: () =>
      decideConnectorAccess(executionPolicy.getSnapshot(), { source: 'kpw' }, 'execute'),
    onChanged: () => commandLineToolsChanged.emit(),
    log,
  });
  endWithIdentity({
    stop() {
      clearKpwAuth('identity-left');
      return tool.stop();
    },
    reconcile: () => tool.reconcile(),
  });
  return { tool, mode };
}

export const commandLineTools: CommandLineToolOwner = {
  list: (options) => getKpwTool()?.tool.list(options) ?? [],
  listMentions: () => getKpwTool()?.tool.listMentions() ?? [],
  run(toolId, action) {
    const run = async (): Promise<void> => getKpwTool()?.tool.run(toolId, action);
    // The service records the sign-in, which goes on after the action.
    return action === 'sign-in' ? run() : trackKpwAction(action, run);
  },
};

/** Offers the tool to the agent's shell. */
export function startKpwTool(): Dispose {
  const created = getKpwTool();
  const release = getKpwRelease();
  if (!created || !release) return () => {};
  const { tool, mode } = created;
  const disposals = [
    registerAccountCommand(tool.command, () => t('connector.builtin.kpw')),
    registerCliTransport({
      toolName: 'kpw_bash',
      description: 'Runs the command-line tool of the Tamblo workspace.',
      readsInput: true,
      commands: () => tool.listCommands(),
      run: (invocation) => tool.execute(invocation),
    }),
    registerCapabilityFamily(async () => {
      const { ToolCapability } = await import('../service-tools/tool-capability.ts');
      return new ToolCapability({ id: 'kpw', tool, log });
    }),
    registerKpwLogoutPreparation(() => mode.prepareLogout()),
    onKpwSilentAccessChanged(() => {
      const isManaged = getKpwManagedAuthRuntimeSnapshot().authMode === 'managed';
      if (isManaged && !isKpwSilentAccessEnabled()) clearKpwAuth('silent-access-disabled');
      commandLineToolsChanged.emit();
    }),
    getChatSessions().extensions.policies.register((policy) => {
      const { requester, executionEnvironment } = policy;
      const hasShellTools = notGuests.includes(requester) && executionEnvironment !== 'vm';
      if (release.skillLayout === 'mono' || !hasShellTools || tool.listCommands().length === 0) {
        return policy;
      }
      const systemPromptAppend = [...policy.systemPromptAppend, kpwMultiSkillPrompt];
      return { ...policy, systemPromptAppend };
    }),
  ];
  return () => disposeAll(disposals);
}
