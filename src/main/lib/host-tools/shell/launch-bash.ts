import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import {
  type RunShellCommand,
  runPlainShellCommand,
} from '#platform/agent-sdk/tools/shell-command.ts';
import { shellEnvironmentChoice, type ShellExecutionEnvironment } from './execution-environment.ts';

/** A sandbox adds its own launcher here. */
const launchers: Partial<Record<ShellExecutionEnvironment, RunShellCommand>> = {
  local: (request) => runPlainShellCommand({ ...request, watchdog: orphanWatchdog }),
};

/** As of a program that was found and could not be run. */
const cannotRun = 126;

export const launchVzxBash: RunShellCommand = async (request) => {
  const launch = launchers[shellEnvironmentChoice.getShellExecutionEnvironment()];
  if (launch) return launch(request);
  request.onOutput(
    'Commands may only run in a sandbox, and this computer has none. Nothing was run. ' +
      'Tell the user: their settings or their organisation want it so.',
  );
  return { exitCode: cannotRun };
};
