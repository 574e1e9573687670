import type { ShellApp } from '#platform/shell/api.ts';
import { delay } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import { appendEntryDiagnostic } from './entry-diagnostics.ts';
import { getDeviceUserDataDir } from './lib/data/paths/path-manager.ts';
import { getShell } from './lib/desktop/shell.ts';
import { applyTlsStrictVerification } from './lib/network/tls-trust.ts';
import { bootstrap } from './lib/system/identity-startup/bootstrap.ts';
import { readLockOwner } from './lib/system/identity-startup/instance-lock.ts';
import { readIdentityIsolationStartup } from './lib/system/identity-startup/isolation-flag.ts';
import { readLocalIdentityStartup } from './lib/system/identity-startup/startup-snapshot.ts';
import { reportStartFailure } from './start-failure.ts';

/** How long a launch waits for an instance that is starting, ending or hangs. */
const instanceTimeoutMs = 15_000;

/** Starts the application unless it runs already. Nothing else is loaded before it is clear whose data it has. */
export async function startApplication(): Promise<void> {
  const { app, ipc } = getShell();
  try {
    applyTlsStrictVerification();
    const answer = await takeDataOrReport(app);
    if (answer) {
      console.info(answer);
      return;
    }
    appendEntryDiagnostic('entry.userData.initialized', { path: getDeviceUserDataDir() });
    if (readIdentityIsolationStartup()?.active) {
      const { startSelectiveEnvironment } =
        await import('./lib/product/selective-migration/selective-environment.ts');
      startSelectiveEnvironment();
    }
    ipc.handleSync('local-identity:startup-snapshot', () => readLocalIdentityStartup());
    const { startMain } = await import('./main.ts');
    await startMain();
  } catch (error) {
    await app.quit();
    await reportStartFailure(error);
    process.exit(1);
  }
}

/** Makes the device's data this launch's own; otherwise answers what the instance says that has it. */
async function takeDataOrReport(app: ShellApp): Promise<string | undefined> {
  const waitUntil = Date.now() + instanceTimeoutMs;
  while (!bootstrap({ argv: process.argv, requestLock: () => app.requestSingleInstance() })) {
    const answer = await app.reportLaunch();
    if (answer) return answer;
    if (Date.now() > waitUntil) {
      const pid = readLockOwner(getDeviceUserDataDir())?.pid;
      throw new CodedError('INSTANCE_SILENT', { details: { kind: 'start', pid } });
    }
    await delay(100);
  }
  return undefined;
}
