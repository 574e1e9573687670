import { homedir } from 'node:os';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getCommandEnvironment } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { withGatewayEnvironment } from '#main/lib/agent-engines/gateway-environment.ts';
import type { MainSessionStart } from '#main/lib/agent-engines/main-session/open-runtime.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { hasCommittedLocalFileAttachmentPath } from '#main/lib/files/attachments/local-file-attachments.ts';
import { getAgentToolOptions } from '#main/lib/host-tools/host-tools.ts';
import { isFileDeleteProtectionEnabled } from '#main/lib/security/security-settings.ts';
import { getShellReporting } from '#main/lib/host-tools/shell-output/shell-options.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/shell-execution-service.ts';
import { protectAgentSecrets } from '#main/lib/security/agent-secrets.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { guardAgent } from '#main/lib/permissions/permissions.ts';
import { openProfileHookRuntime, openSessionHooks } from '../hooks/turn-hooks.ts';
import { createProfileExtensionHooks } from '../profile-turns.ts';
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
  const { runShellCommand, fileRestrictions, hooks } = getAgentToolOptions(
    { subChatId, cwd },
    () => getRunningTurn()?.policy ?? policy,
  );
  const isAttached = (filePath: string): boolean => {
    const turn = getRunningTurn();
    if (!turn) return false;
    return runWithChatIdentityScope(turn.identityScope, () =>
      hasCommittedLocalFileAttachmentPath({ subChatId, filePath }),
    );
  };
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
    ...guardAgent(
      {
        cwd,
        getRunningTurn,
        isAttached,
        getShellDirectory: (parentToolUseId) =>
          shellExecutionService.findStartDirectory(subChatId, cwd, parentToolUseId),
        getShellVariables: (parentToolUseId) =>
          shellExecutionService.getExportedVariables(subChatId, parentToolUseId),
        hooks: [hooks, createProfileExtensionHooks(getRunningTurn), ...openSessionHooks(session)],
      },
      openProfileHookRuntime().registrations.open(),
    ),
    ...protectAgentSecrets(session, {
      runShellCommand: withGatewayEnvironment(runShellCommand, getCommandEnvironment),
      shellReporting: getShellReporting(subChatId),
    }),
    fileRestrictions,
    isAttached,
  };
}
