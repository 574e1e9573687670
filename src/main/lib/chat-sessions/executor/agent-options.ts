import { homedir } from 'node:os';
import { getGatewayEnvironment } from '#main/lib/agent-engines/engines.ts';
import { withGatewayEnvironment } from '#main/lib/agent-engines/gateway-environment.ts';
import type { MainSessionStart } from '#main/lib/agent-engines/main-session/open-runtime.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getAgentToolOptions } from '#main/lib/host-tools/host-tools.ts';
import { isFileDeleteProtectionEnabled } from '#main/lib/host-tools/safe-delete/delete-protection.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/shell-execution-service.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { guardAgent } from '#main/lib/permissions/permissions.ts';
import { buildMainSessionSystemPrompt } from '../prompt/system-prompt.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

/** Prompt, tools, permissions, hooks: what the host gives an agent for as long as it is open. */
export type AgentOptions = MainSessionStart['agent'];

export interface AgentSession {
  chatId: string;
  subChatId: string;
  cwd: string;
  /** Undefined between the turns. */
  getRunningTurn: () => RunningTurn | undefined;
}

export function buildAgentOptions(session: AgentSession): AgentOptions {
  const { subChatId, cwd, getRunningTurn } = session;
  const language = getLanguage();
  const { runShellCommand, loadPlugins: loadSkills, hooks } = getAgentToolOptions(subChatId);
  const loadTools = getMcpRuntime().openAgentTools(session);
  return {
    systemPrompt: buildMainSessionSystemPrompt({
      productName: AppProfile.resolveAssistantProductName([language]),
      language,
      searchToolName: runtimeServicesExtension.resolve().searchToolName,
      cwd,
      homeDirectory: homedir(),
      platform: process.platform,
      fileDeleteProtectionEnabled: isFileDeleteProtectionEnabled(),
    }),
    ...guardAgent({
      cwd,
      getRunningTurn,
      getShellDirectory: (parentToolUseId) =>
        shellExecutionService.findStartDirectory(subChatId, cwd, parentToolUseId),
      hooks,
    }),
    runShellCommand: withGatewayEnvironment(runShellCommand, getGatewayEnvironment),
    async loadPlugins() {
      const [skills, tools] = await Promise.all([loadSkills(), loadTools()]);
      return { ...skills, plugins: [...skills.plugins, tools] };
    },
  };
}
