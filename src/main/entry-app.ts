import path from 'node:path';
import { buildValues } from '#shared/build-values.ts';
import { applicationDataDirectory } from './lib/data/paths/source-directories.ts';
import { appendEntryDiagnostic, noteUserDataResolution } from './lib/observability/start-log.ts';
import {
  getExpectedEntryAppName,
  getExpectedEntryUserDataDirName,
  isHarmony,
  publishEntryUserData,
} from './lib/system/entry-names.ts';
import { findProgramsOnlyInPath } from './lib/system/run-program.ts';
import { ensureTemporaryDirectory } from './lib/system/temporary-directory.ts';
import { assertNativeModulesPresent } from './startup/entry/native-modules.ts';
import { resolveEntryUserDataPath } from './startup/entry/user-data.ts';
import { isNativeMessagingHostLaunch } from './startup/launch-arguments.ts';

/** Fixes the application's name and data directory, then loads the later stages. Exits with 1 on failure. */
export async function startApplication(): Promise<void> {
  if (isNativeMessagingHostLaunch(process.argv)) process.exit(0);
  try {
    // Imported on demand: the HarmonyOS patches must be applied before the WebSocket library loads.
    const userData = await prepareProcess();
    const { loadStages } = await import('./startup/entry/load-stages.ts');
    await loadStages(userData);
  } catch (error) {
    try {
      const { reportStartFailure } = await import('./startup/entry/start-failure.ts');
      await reportStartFailure(error);
    } catch (failure) {
      // A damaged installation may lack that module too.
      console.error(error, failure);
    }
    // The handlers of uncaught errors would keep a process without a window alive.
    process.exit(1);
  }
}

/** Returns the user-data directory of this launch. */
async function prepareProcess(): Promise<string> {
  findProgramsOnlyInPath();
  ensureTemporaryDirectory();
  const harmony = isHarmony() ? await import('./startup/entry/harmony.ts') : undefined;
  harmony?.applyHarmonyEntryPatches();
  initializeEntryAppName();
  const options = {
    userDataDirName: getExpectedEntryUserDataDirName(),
    appendDiagnostic: appendEntryDiagnostic,
  };
  const appData = applicationDataDirectory();
  const userData = resolveEntryUserDataPath({ ...options, appData, argv: process.argv });
  noteUserDataResolution({
    path: userData,
    defaultPath: path.join(appData, options.userDataDirName),
  });
  appendEntryDiagnostic('entry.beforeMainBundle');
  if (!harmony) {
    if (buildValues.isPackaged) assertNativeModulesPresent();
    return userData;
  }
  const redirected = harmony.applyHarmonyUserDirPaths({ ...options, sandbox: userData });
  publishEntryUserData(redirected);
  return redirected;
}

function initializeEntryAppName(): void {
  // `process.title` stays as it is: setting it would overwrite the command line that `ps` shows.
  appendEntryDiagnostic('entry.appName.initialized', {
    previousAppName: process.title,
    appName: getExpectedEntryAppName(),
    channel: buildValues.channel,
    product: buildValues.product,
  });
}
