import { shellEnvironmentChoice } from '#main/lib/host-tools/shell/execution-environment.ts';
import { buildShellEnvironment } from '#main/lib/host-tools/shell/shell-environment.ts';
import { registerTurnExecutionEnvironment } from '#main/lib/host-tools/shell/turn-environments.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { connectorsPromptSentence } from '#shared/mcp/connectors-prompt.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { TurnExtensions } from './turn-extensions.ts';

/** Adds what the lower areas bring to every turn: hooks, the shell's environment and the gateway's tools. */
export function registerHostExtensions({ policies, scopes, plugins }: TurnExtensions): void {
  policies.register((policy) => {
    const environment = shellEnvironmentChoice.getShellExecutionEnvironment();
    return {
      ...policy,
      systemPromptAppend: [...policy.systemPromptAppend, connectorsPromptSentence],
      hooksRevision: canonicalJsonDigest(AppProfile.agent.hooks()),
      executionEnvironment: environment === 'vzx' ? 'sandbox' : environment,
    };
  });
  scopes.register(({ hostTurnId, signal, policy: { executionEnvironment } }) => {
    const environment = executionEnvironment === 'sandbox' ? 'vzx' : executionEnvironment;
    const processEnv = buildShellEnvironment();
    return registerTurnExecutionEnvironment(hostTurnId, { environment, signal, processEnv });
  });
  plugins.register((session) => {
    const tools = getMcpRuntime().openAgentTools(session);
    return async () => ({ plugins: [await tools.loadPlugin()], errorCount: 0 });
  });
}
