import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { runPlainShellCommand, runProcess } from '#platform/agent-sdk/tools/shell-command.ts';
import { findHostShell } from '../sandbox-backend.ts';
import type { SandboxLauncher } from '../../sandbox/sandbox-launcher.ts';
import { getSandbox } from '../../sandbox/sandbox.ts';
import { vzxService } from '../sandbox-service.ts';
import { cannotRunExitCode, type LaunchRequest, type LaunchResult } from '../shell-execution.ts';
import { readScriptCall } from './script-call.ts';
import { getVmLauncher } from '../vm-backend.ts';

/** Runs the command in the request's environment. Never falls back to the host if that is unavailable. */
export async function launchVzxBash(
  request: LaunchRequest,
  { backend } = vzxService,
  launcher?: Pick<SandboxLauncher, 'launch'>,
): Promise<LaunchResult> {
  const watched = { ...request, watchdog: orphanWatchdog };
  if (request.environment === 'local') {
    const call = readScriptCall(request.agentCommand);
    if (call) {
      const env = { ...request.env, NUVIKWORK_RUN_AS_SCRIPT: '1', ...call.environment };
      return runProcess(process.execPath, call.args, { ...watched, env }, call.input);
    }
    return runPlainShellCommand(watched, await findHostShell(backend, request));
  }
  const launchInVm = request.environment === 'vm' && getVmLauncher();
  if (launchInVm) return launchInVm(watched);
  if (request.environment === 'vzx' && backend.isAvailable()) {
    await backend.prepareExecution?.();
    return (launcher ?? getSandbox().launcher).launch(backend, watched);
  }
  const reason = request.environment === 'vzx' ? ` (${backend.getUnavailableReason()})` : '';
  request.onOutput(
    `Commands may only run in a sandbox, and this computer has none that works${reason}. Nothing was run. ` +
      'Tell the user that their settings or their organisation require a sandbox, and that Settings, Security ' +
      'says how to set it up.',
  );
  return { exitCode: cannotRunExitCode };
}
