import { homedir } from 'node:os';
import path from 'node:path';
import { findUserName } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getCommandEnvironment } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { withGatewayEnvironment } from '#main/lib/agent-engines/gateway-environment.ts';
import type { MainSessionStart } from '#main/lib/agent-engines/main-session/open-runtime.ts';
import { listAgentExtensions } from '#main/lib/agent-engines/profile-runtime/agent-extension.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import {
  hasCommittedLocalFileAttachmentPath,
  listCommittedLocalFileAttachmentPaths,
} from '#main/lib/files/attachments/local-file-attachments.ts';
import { getAgentToolOptions } from '#main/lib/host-tools/host-tools.ts';
import { isFileDeleteProtectionEnabled } from '#main/lib/security/security-settings.ts';
import { getShellReporting } from '#main/lib/host-tools/shell-output/shell-options.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import { protectAgentSecrets } from '#main/lib/security/agent-secrets.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { guardAgent } from '#main/lib/permissions/permissions.ts';
import { openProfileHookRuntime, openSessionHooks } from '../hooks/turn-hooks.ts';
import { createProfileExtensionHooks } from '../profile-turns.ts';
import { buildMainSessionSystemPrompt, toSystemPromptPolicy } from '../prompt/system-prompt.ts';
import type { AgentSession } from '../turns/turn-extensions.ts';

/** The prompt, tools, permissions and hooks that an agent keeps for as long as its runtime is open. */
export type AgentOptions = MainSessionStart['agent'];

export function buildAgentOptions(session: AgentSession): AgentOptions {
  const { subChatId, cwd, policy, getRunningTurn } = session;
  const language = getLanguage();
  const { runShellCommand, fileRestrictions, isForMainAgent, hooks } = getAgentToolOptions(
    { subChatId, cwd },
    () => getRunningTurn()?.policy ?? policy,
  );
  const isAttached = (filePath: string): boolean => {
    const turn = getRunningTurn();
    if (!turn) return false;
    const { chatId, identityScope, policy: current } = turn;
    const { requester } = current;
    const isOffered = (): boolean =>
      requester !== 'guest' &&
      listAgentExtensions().some((each) => each.canReadFile?.(filePath, { chatId, subChatId }));
    return runWithChatIdentityScope(
      identityScope,
      () =>
        chatWorkspaces.resolveManagedAttachmentSource(filePath)?.chatId === chatId ||
        hasCommittedLocalFileAttachmentPath({ subChatId, filePath, requester }) ||
        isOffered(),
    );
  };
  const findAttached = (name: string): string | undefined => {
    const turn = getRunningTurn();
    if (!turn) return undefined;
    const files = runWithChatIdentityScope(turn.identityScope, () =>
      listCommittedLocalFileAttachmentPaths(subChatId, turn.policy.requester),
    );
    const [found, ...others] = new Set(files.filter((file) => path.basename(file) === name));
    return others.length === 0 ? found : undefined;
  };
  return {
    systemPrompt: buildMainSessionSystemPrompt({
      productName: AppProfile.resolveAssistantProductName([language]),
      language,
      searchToolName: runtimeServicesExtension.resolve().searchToolName,
      ...toSystemPromptPolicy(policy),
      cwd,
      homeDirectory: homedir(),
      userName: policy.requester === 'guest' ? undefined : findUserName(),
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
      runShellCommand: withGatewayEnvironment(runShellCommand, () =>
        getCommandEnvironment(getRunningTurn()?.policy ?? policy),
      ),
    }),
    shellReporting: getShellReporting(subChatId),
    fileRestrictions,
    isForMainAgent,
    documentTextDirectory: () => {
      const identityKey = getRunningTurn()?.identityScope.identityKey;
      return path.join(pathManager.getHostDataRoot(identityKey), 'document-texts');
    },
    isAttached,
    findAttached,
  };
}
