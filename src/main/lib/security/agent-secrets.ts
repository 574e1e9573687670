import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import type { RunShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { mentionsSurrogate } from '#shared/security/sensitive-checks.ts';
import { assertInertSecrets } from './checks/shell-secrets.ts';
import { isSecurityCenterEnabled } from './security-gate.ts';
import { runProtectedToolCall } from './sensitive-data.ts';
import { sensitiveCredentialVault as vault } from './vault/vault.ts';

type AgentTools = Required<Pick<QueryOptions, 'runShellCommand'>>;

/** "Bash" is missing because its secrets are restored further down, where no notice can repeat them. */
const restoringTools = /^(?:Read|Write|Edit|Glob|Grep|WebFetch|mcp__.+)$/;

/** Returns an agent's options with the conversation's secrets restored for its tools and hidden from its model. */
export function protectAgentSecrets(
  {
    subChatId,
    cwd,
    getRunningTurn,
  }: { subChatId: string; cwd: string; getRunningTurn: () => GuardedTurn | undefined },
  { runShellCommand }: AgentTools,
): AgentTools & Pick<QueryOptions, 'aroundToolRun' | 'restorePath'> {
  const identity = requireChatIdentityScope().identityKey;
  vault.keepFolder(cwd);
  return {
    runShellCommand: withShellSecrets(runShellCommand, subChatId, identity),
    // The path is judged as it will be used.
    restorePath: (file) =>
      isSecurityCenterEnabled() && mentionsSurrogate(file)
        ? vault.restoreTextForDisplay(file, subChatId, identity).text
        : file,
    aroundToolRun({ name, input, signal }, run) {
      const turn = getRunningTurn();
      // The gateway protects its own tools, after it has asked for approval.
      if (name.startsWith(builtinToolPrefix)) return run(input);
      if (!turn) return run(input).then((output) => vault.redact(output));
      return runProtectedToolCall(
        { turn, input, signal, restoresInput: restoringTools.test(name) },
        run,
      );
    },
  };
}

function withShellSecrets(run: RunShellCommand, scope: string, identity: string): RunShellCommand {
  return async (request) => {
    if (!isSecurityCenterEnabled()) return run(request);
    vault.load(scope, identity);
    if (!vault.hasScope(scope) && !mentionsSurrogate(request.command)) return run(request);
    const restore = (text: string) => vault.restore(text, scope, identity);
    assertInertSecrets(request.command, restore);
    let held = '';
    // A secret may be split between two pieces of output, so a possible beginning is held back.
    const onOutput: typeof request.onOutput = (piece, stream) => {
      const text = held + piece;
      const end = vault.findUnfinishedSecret(text, scope, identity);
      held = text.slice(end);
      request.onOutput(vault.redact(text.slice(0, end)), stream);
    };
    try {
      return await run({ ...request, command: restore(request.command), onOutput });
    } finally {
      request.onOutput(vault.redact(held));
    }
  };
}
