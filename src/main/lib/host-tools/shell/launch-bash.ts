import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { vzxService } from './sandbox-service.ts';
import { cannotRunExitCode, type LaunchRequest, type LaunchResult } from './shell-execution.ts';

/** Runs the command in the request's environment. Never falls back to the host if that is unavailable. */
export async function launchVzxBash(
  request: LaunchRequest,
  sandbox = vzxService,
): Promise<LaunchResult> {
  if (request.environment === 'local') {
    return runPlainShellCommand({ ...request, watchdog: orphanWatchdog });
  }
  const backend = request.environment === 'vzx' ? sandbox.getAvailableBackend() : undefined;
  if (backend) {
    await backend.prepareExecution?.();
    return backend.launch(request);
  }
  request.onOutput(
    'Commands may only run in a sandbox, and this computer has none. Nothing was run. ' +
      'Tell the user that their settings or their organisation require a sandbox.',
  );
  return { exitCode: cannotRunExitCode };
}
