import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sessionTitleChanges } from '#main/lib/data/chats/session-changes.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import { canSearchWeb } from '#main/lib/host-tools/agent-services/agent-services.ts';
import { webSearchToolName } from '#main/lib/host-tools/web-search/web-search-tool.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getChatSessions } from './chat-sessions.ts';
import { chatWindowBroadcast } from './fan-out/window-broadcast.ts';
import { createOriginalFilesHook } from './input-files/original-files-reminder.ts';
import {
  isSessionInputsRuleEnabled,
  registerSessionInputsRuleFeature,
} from './input-files/session-inputs-rule.ts';
import { removeIncompleteChats } from './lifecycle/chat-lifecycle.ts';
import { buildWebSearchResponseRulesSection } from './prompt/fixed-sections.ts';

/** Runs the turns of the signed-in identity until disposed. */
export async function startChatSessions(): Promise<AsyncDispose> {
  const stopTurns = getChatSessions().start(getAuthManagerV2());
  const stopUnread = getSessionUnread().watchInBackground();
  const stopTitles = sessionTitleChanges.on(({ chatId, subChatId, name }) =>
    chatWindowBroadcast.broadcastTitleUpdated(chatId, subChatId, name),
  );
  const stopInputsRule = addGateFeature(registerSessionInputsRuleFeature);
  const stopOriginalFiles = getChatSessions().extensions.prepareHooks.register(
    createOriginalFilesHook({ isEnabled: isSessionInputsRuleEnabled, workspaces: chatWorkspaces }),
  );
  return async () => {
    stopOriginalFiles();
    stopInputsRule();
    stopTitles();
    await stopTurns();
    stopUnread();
  };
}

/**
 * Starts, at each sign-in, what agents and schedules had left waiting. The services that take part in turns must run
 * already: they also restrict what such a turn may do.
 */
export function resumeWaitingInputs(): Dispose {
  const accounts = getAuthManagerV2();
  const resume = (scope: LocalIdentityScope | undefined): void => {
    if (!scope) return;
    runWithChatIdentityScope(scope, () => getChatSessions().queue.resumeUnattendedInputs());
  };
  resume(accounts.getLocalIdentityStatus().scope);
  return onIdentityChanged(accounts, resume);
}

/** Removes, at each sign-in, the tasks whose fork or deletion was cut off by a crash. */
export function startChatCleanup(): Dispose {
  return removeIncompleteChats(getAuthManagerV2());
}

/** Tells agents how to answer from the web, while they can search it. */
export function startWebSearchRules(): Dispose {
  return getChatSessions().extensions.policies.register(async (policy) => {
    if (!(await canSearchWeb())) return policy;
    const rules = buildWebSearchResponseRulesSection(webSearchToolName);
    return { ...policy, systemPromptAppend: [...policy.systemPromptAppend, rules] };
  });
}
