import { homedir } from 'node:os';
import { getGatewayEnvironment } from '#main/lib/agent-engines/engines.ts';
import { withGatewayEnvironment } from '#main/lib/agent-engines/gateway-environment.ts';
import type { MainSessionStart } from '#main/lib/agent-engines/main-session/open-runtime.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getAgentToolOptions } from '#main/lib/host-tools/host-tools.ts';
import { isFileDeleteProtectionEnabled } from '#main/lib/host-tools/safe-delete/delete-protection.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/shell-execution-service.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { guardAgent } from '#main/lib/permissions/permissions.ts';
import { buildMainSessionSystemPrompt, toSystemPromptPolicy } from '../prompt/system-prompt.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

/** The prompt, tools, permissions and hooks that an agent keeps for as long as its runtime is open. */
export type AgentOptions = MainSessionStart['agent'];

export interface AgentSession {
  chatId: string;
  subChatId: string;
  cwd: string;
  /** The policy of every turn that this agent runs. */
  policy: TurnPolicy;
  /** Aborts when the agent's runtime has closed or has failed to start. */
  closed: AbortSignal;
  /** Returns undefined between turns. */
  getRunningTurn: () => RunningTurn | undefined;
}

export function buildAgentOptions(session: AgentSession): AgentOptions {
  const { subChatId, cwd, policy, getRunningTurn } = session;
  const language = getLanguage();
  const { runShellCommand, loadPlugins, hooks } = getAgentToolOptions(
    subChatId,
    () => (getRunningTurn()?.policy ?? policy).executionEnvironment,
  );
  return {
    systemPrompt: buildMainSessionSystemPrompt({
      productName: AppProfile.resolveAssistantProductName([language]),
      language,
      searchToolName: runtimeServicesExtension.resolve().searchToolName,
      ...toSystemPromptPolicy(policy),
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
    loadPlugins,
  };
}
