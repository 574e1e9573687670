import { getDevizovevDir, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { shellEnvironmentChoice } from './shell/execution-environment.ts';
import { shellExecutionService } from './shell/service/shell-execution-service.ts';
import { buildShellEnvironment } from './shell/shell-environment.ts';
import { cleanupExpiredOhosOutputs } from './runtimes/harmony/output-retention.ts';
import { prepareOhosShellExecutionEnvironment } from './runtimes/harmony/plain-shell.ts';
import { initialize } from './runtimes/harmony/tool-bridge.ts';

/** Gives the shells that this process starts the tool `ohos_shell`, and removes old logs. */
export async function startOhosTools(): Promise<Dispose> {
  void cleanupExpiredOhosOutputs(
    getDevizovevPath('ohos-shell-outputs'),
    Date.now(),
    createCategoryLogger('Shell'),
  );
  const { bridge } = await initialize(
    getDevizovevDir(),
    {
      executeOhosShell,
      executeOhosCommand: ({ argv, ...call }) =>
        executeOhosShell({ ...call, command: argv.map(quoteForBash).join(' ') }),
    },
    process.env.BASH_ENV,
  );
  Object.assign(process.env, bridge.variables);
  return bridge.close;
}

/** Callers share no shell state, and an organisation that requires a sandbox is still obeyed. */
async function executeOhosShell(call: { command: string; cwd: string; signal: AbortSignal }) {
  return shellExecutionService.executeTracked('ohos-tool-bridge', {
    ...call,
    env: await prepareOhosShellExecutionEnvironment(call.cwd, buildShellEnvironment()),
    environment: shellEnvironmentChoice.getShellExecutionEnvironment(),
    updateSessionCwd: false,
    updateSessionEnvironment: false,
  });
}
