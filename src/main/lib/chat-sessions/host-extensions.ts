import { sandboxConversations } from '#main/lib/host-tools/sandbox/conversations.ts';
import { clearSandboxApprovals } from '#main/lib/host-tools/sandbox/sandbox.ts';
import { sandboxPrompt } from '#main/lib/host-tools/sandbox/sandbox-tools.ts';
import { executionEnvironmentStore } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { shellEnvironmentChoice } from '#main/lib/host-tools/shell/execution-environment.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { turnQueries } from '#main/lib/mcp/upstream/turn-queries.ts';
import { isOwnersTurn } from '#main/lib/permissions/session-auto-allow.ts';
import { connectorsPromptSentence } from '#shared/mcp/connectors-prompt.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { bindProfileExtensions } from './profile-turns.ts';
import type { TurnExtensions } from './turns/turn-extensions.ts';

/** Adds what the lower areas bring to every turn: the shell's environment and the gateway's tools. */
export function registerHostExtensions({ policies, scopes, plugins }: TurnExtensions): void {
  policies.register((policy) => {
    const environment = shellEnvironmentChoice.getShellExecutionEnvironment();
    return {
      ...policy,
      systemPromptAppend: [
        ...policy.systemPromptAppend,
        connectorsPromptSentence,
        ...(environment === 'vzx' ? [sandboxPrompt] : []),
      ],
      executionEnvironment: environment === 'vzx' ? 'sandbox' : environment,
    };
  });
  scopes.register((turn) => {
    const {
      subChatId,
      hostTurnId,
      policy: { executionEnvironment },
    } = turn;
    const environment = executionEnvironment === 'sandbox' ? 'vzx' : executionEnvironment;
    executionEnvironmentStore.beginTurn(subChatId, hostTurnId, environment);
    sandboxConversations.noteTurn(turn);
    return () => {};
  });
  scopes.register((turn) => {
    if (isOwnersTurn(turn)) return () => {};
    // Sandboxed commands of a guest or of another agent get nothing that was approved in the user's own turns.
    clearSandboxApprovals(turn.subChatId);
    return () => clearSandboxApprovals(turn.subChatId);
  });
  scopes.register((turn) =>
    bindProfileExtensions(turn, executionEnvironmentStore.get(turn.subChatId) ?? 'local'),
  );
  scopes.register((turn, params) => {
    const query = getUserMessageText(params?.userMessageParts) || (params?.prompt ?? '');
    const forget = turnQueries.note(turn.hostTurnId, query);
    const preparation = getMcpRuntime().beginToolDiscoveryPreparation(turn);
    return () => {
      preparation.release();
      forget();
    };
  });
  plugins.register((session) => {
    const tools = getMcpRuntime().openAgentTools(session);
    return async () => ({ plugins: [await tools.loadPlugin()], errorCount: 0 });
  });
}
