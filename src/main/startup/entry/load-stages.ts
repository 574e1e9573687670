import path from 'node:path';
import { getShell } from '#main/lib/desktop/shell.ts';
import { registerTlsTrustBootstrapPath } from '#main/lib/network/tls-trust-bootstrap-path.ts';
import { applyTlsStrictVerification } from '#main/lib/network/tls-trust.ts';
import { provideFetch } from '#main/lib/network/transport/provide-fetch.ts';
import { appendUserDataDiagnostic } from '#main/lib/observability/start-log.ts';
import { installMigrationOccurrenceContext } from '#main/lib/selective-migration/telemetry/occurrence-context.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import {
  acquireSingleInstanceLock,
  bootstrap,
  prepareBootstrap,
} from '#main/lib/system/identity-startup/bootstrap.ts';
import { readLockOwner } from '#main/lib/system/identity-startup/instance-lock.ts';
import { readIdentityIsolationStartup } from '#main/lib/system/identity-startup/isolation-flag.ts';
import { readLocalIdentityStartup } from '#main/lib/system/identity-startup/startup-snapshot.ts';
import { setTemporaryParent } from '#main/lib/system/temporary-directory.ts';
import type { ShellApp } from '#platform/shell/api.ts';
import { delay } from '#shared/async/abort.ts';
import { keepTimeoutSignals } from '#shared/async/keep-timeout-signals.ts';
import { CodedError } from '#shared/errors.ts';

/** How long a launch waits for another instance that is starting, quitting or hanging. */
const instanceTimeoutMs = 15_000;

/** Sets up TLS trust and the local identity, then starts the main module unless another instance runs. */
export async function loadStages(userData: string): Promise<void> {
  const { app, ipc } = getShell();
  keepTimeoutSignals();
  provideFetch();
  try {
    if (!isHarmony()) {
      const script = path.join(applicationDirectory(), 'dist/main/tls-trust-bootstrap.js');
      registerTlsTrustBootstrapPath(script);
      applyTlsStrictVerification();
    }
    if (process.platform === 'darwin') {
      const { redirectFromDiskImage } = await import('#main/lib/desktop/mac-maintenance.ts');
      if (await redirectFromDiskImage()) return;
    }
    installMigrationOccurrenceContext();
    const answer = await bootstrapOrHandOver(app, userData);
    if (answer) {
      console.info(answer);
      return;
    }
    appendUserDataDiagnostic('userData.acquired');
    setTemporaryParent(app.temporaryDirectory);
    if (readIdentityIsolationStartup()?.active) {
      const { startSelectiveEnvironment } =
        await import('#main/lib/selective-migration/selective-environment.ts');
      startSelectiveEnvironment();
    }
    ipc.handleSync('local-identity:startup-snapshot', () => readLocalIdentityStartup());
    // The browser takes longest to start, so the rest loads after its launch. `startMain` waits for it to finish, and
    // reports its failure.
    app.start().catch(() => {});
    await app.launched;
    const { startMain } = await import('../main.ts');
    await startMain();
  } catch (error) {
    await app.quit();
    throw error;
  }
}

/** Takes ownership of the device's data. If another instance owns it, returns that instance's answer. */
async function bootstrapOrHandOver(app: ShellApp, userData: string): Promise<string | undefined> {
  const launch = { userData, requestLock: () => app.requestSingleInstance() };
  await prepareBootstrap(launch);
  const deadline = performance.now() + instanceTimeoutMs;
  while (!(bootstrap(launch) && acquireSingleInstanceLock(launch))) {
    const answer = await app.reportLaunch();
    if (answer) return answer;
    if (performance.now() > deadline) {
      const pid = readLockOwner(userData)?.pid;
      throw new CodedError('INSTANCE_SILENT', { details: { kind: 'start', pid } });
    }
    await delay(100);
  }
  return undefined;
}
