const nativeHostScript = '/native-messaging-host/host.js';
const nativeHostLaunchers = ['/native-messaging-host.bat', '/native-messaging-host.sh'];
/** The updater passes this argument when it starts the new version. */
const updatedArgument = '--updated';

interface SecondInstanceDecision {
  action: 'ignore' | 'activate';
  reason: 'native_messaging_host' | 'update_completed' | 'normal_activation';
  shouldCancelQuit: boolean;
  shouldActivateWindow: boolean;
}

/** Tests whether a browser started this executable in place of its native-messaging host. */
export function isNativeMessagingHostLaunch(argv: readonly string[]): boolean {
  return argv
    .map(normalizeLaunchArg)
    .some(
      (argument) =>
        argument.includes(nativeHostScript) ||
        nativeHostLaunchers.some((launcher) => argument.endsWith(launcher)),
    );
}

/** Decides how the running instance responds to another launch. */
export function decideSecondInstanceHandling(launch: {
  commandLine: readonly string[];
  isQuitting: boolean;
}): SecondInstanceDecision {
  const ignore = {
    action: 'ignore',
    shouldCancelQuit: false,
    shouldActivateWindow: false,
  } as const;
  if (isNativeMessagingHostLaunch(launch.commandLine)) {
    return { ...ignore, reason: 'native_messaging_host' };
  }
  if (isUpdatedLaunch(launch.commandLine)) return { ...ignore, reason: 'update_completed' };
  return {
    action: 'activate',
    reason: 'normal_activation',
    shouldCancelQuit: launch.isQuitting,
    shouldActivateWindow: true,
  };
}

function isUpdatedLaunch(argv: readonly string[]): boolean {
  return argv.map(normalizeLaunchArg).includes(updatedArgument);
}

function normalizeLaunchArg(argument: string): string {
  return argument
    .trim()
    .replaceAll(/^"+|"+$/g, '')
    .replaceAll('\\', '/')
    .toLowerCase();
}
