import { getShell } from '#main/lib/desktop/shell.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import {
  createDownloadsCapability,
  createLogCapability,
  createTrackingCapability,
} from './capabilities/worker-capabilities.ts';
import type { AppCapability } from './host/runtime-source.ts';
import type { AppLogStore } from './logs/app-log-store.ts';
import { resolveTrustLevel } from './packages/signatures/origin-verification.ts';
import { getAppViews } from './views/app-views.ts';
import { getHostOperations } from './views/operations/host-operations.ts';
import { serveViewRequest } from './views/view-requests.ts';

/** Returns what every application may ask the host for, beside its own data. */
export function createCapabilities(logs: AppLogStore): Map<string, AppCapability> {
  const { dialogs, windows } = getShell();
  return new Map<string, AppCapability>([
    ['views', (...call) => serveViewRequest(getAppViews(), ...call)],
    ['logs', createLogCapability(logs)],
    [
      'downloads',
      createDownloadsCapability({
        dialogs,
        findWindow: () => windows.focused() ?? null,
        downloadsDirectory: getDownloadsDirectory(),
      }),
    ],
    [
      'analytics',
      (app, ...call) =>
        createTrackingCapability({
          tracking: getHostOperations().tracking,
          describeApp: () => ({
            trustLevel: resolveTrustLevel(app.appId, app.originVerification),
            version: app.manifest.version,
          }),
        })(app, ...call),
    ],
  ]);
}
