import { appendEntryDiagnostic } from './entry-diagnostics.ts';
import { getDeviceUserDataDir } from './lib/data/paths/path-manager.ts';
import { t } from './lib/desktop/language.ts';
import { getShell } from './lib/desktop/shell.ts';
import { applyTlsStrictVerification } from './lib/network/tls-trust.ts';
import { bootstrap } from './lib/system/identity-startup/bootstrap.ts';
import { readLocalIdentityStartup } from './lib/system/identity-startup/startup-snapshot.ts';
import { reportStartFailure } from './start-failure.ts';

/** Starts the application unless it runs already. Nothing else is loaded before it is clear whose data it has. */
export async function startApplication(): Promise<void> {
  const { app, ipc } = getShell();
  try {
    applyTlsStrictVerification();
    if (!bootstrap({ argv: process.argv, requestLock: () => app.requestSingleInstance() })) {
      console.info(t('entry.alreadyRunning'));
      // Waits until the running instance has been told of this launch.
      await app.quit();
      return;
    }
    appendEntryDiagnostic('entry.userData.initialized', { path: getDeviceUserDataDir() });
    ipc.handleSync('local-identity:startup-snapshot', () => readLocalIdentityStartup());
    const { startMain } = await import('./main.ts');
    await startMain();
  } catch (error) {
    await app.quit();
    await reportStartFailure(error);
    process.exit(1);
  }
}
