import { activeVadavorId as chosenWorkbench } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { buildAgentsOption, listAgentNames } from '../sub-agents/agent-files.ts';
import type { TurnExtensions } from './turn-extensions.ts';
import { applyManagedPolicy } from '../environment/managed-policies.ts';
import { getModeSystemPromptSourceController } from '../environment/mode-system-prompt.ts';
import { resolveExecutionPolicyEnvironment } from '../environment/policy-environment.ts';
import {
  createRuntimeRelocationTurnPrepareHook,
  readRuntimeRelocation,
} from '../environment/relocation.ts';
import { readNativeSessionSystemReminders } from '../environment/session-reminders.ts';

const log = createCategoryLogger('TurnEnvironment');

/** Adds what the chat's kind, mode, owner and origin bring to its turns. Call it after the shell has been chosen. */
export function registerTurnEnvironment(extensions: TurnExtensions): void {
  const { policies, scopes, plugins, prepareHooks, managedPolicies } = extensions;
  policies.register(async (policy, { chatId, subChatId, ownerRunId }) => {
    const managed = await managedPolicies.resolveConversationAgentPolicy({
      chatId,
      subChatId,
      ownerRunId,
    });
    const packages = extensions.workbenchPackages.all[0];
    await packages?.init();
    const { chatType, skipVm, activeVadavorId } = resolveExecutionPolicyEnvironment(
      {
        chatId,
        subChatId,
        persistedVadavorId: chosenWorkbench.read(getChatRow(chatId)),
        // An application's conversation has the tools of that application, and no others of its kind.
        hasExclusiveAgentBinding:
          managed?.exclusiveSubAgents === true || managed?.application !== undefined,
        chatTypeOverride: managed?.chatType,
      },
      packages,
    );
    const resolved = {
      ...applyManagedPolicy(policy, managed ?? {}),
      chatType,
      ...(activeVadavorId !== undefined && { workbench: { vadavorId: activeVadavorId } }),
    };
    const isOnHost = skipVm && resolved.executionEnvironment === 'vm';
    return isOnHost ? { ...resolved, executionEnvironment: 'local' } : resolved;
  });
  policies.register(async (policy, { chatId }) => {
    // A scheduled run may belong to another mode than the one that the window shows.
    const mode = AppProfile.resolveModeByNamespace(getChatRow(chatId)?.sessionNamespace ?? '');
    const text = mode && (await getModeSystemPromptSourceController().getSystemPrompt(mode.id));
    return text ? { ...policy, systemPromptAppend: [...policy.systemPromptAppend, text] } : policy;
  });
  scopes.register(({ chatId, subChatId }) => {
    // Throws if the conversation's owner cannot vouch for the turn.
    managedPolicies.resolveConversationAgentExecutionConstraints({ chatId, subChatId });
    return () => {};
  });
  prepareHooks.register(async (context) => {
    const relocation = readRuntimeRelocation(context.chatId);
    return relocation ? createRuntimeRelocationTurnPrepareHook(relocation)(context) : {};
  });
  prepareHooks.register((context) =>
    readNativeSessionSystemReminders(context, { host: extensions.deskSessionHosts.all[0], log }),
  );
  plugins.register(() => {
    const directory = getDevizovevPath('agents');
    return async () => {
      const agents = await buildAgentsOption(await listAgentNames(directory), directory);
      const hasAgents = Object.keys(agents).length > 0;
      return { plugins: hasAgents ? [{ name: 'user-agents', agents }] : [], errorCount: 0 };
    };
  });
}
