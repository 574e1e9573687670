import * as z from 'zod';
import { sanitizeFileName } from '#main/lib/app-connectors/worker-kit/file-names.ts';
import type { Dialogs, ShellWindow } from '#platform/shell/api.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { isRecord } from '#shared/json.ts';
import type { AppLogStore } from '../logs/app-log-store.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { showAppDialog } from '../views/operations/app-dialogs.ts';
import type { AppTracking } from '../views/operations/app-tracking.ts';

/** Serves one capability, such as "logs", to the workers of applications. */
export type WorkerCapability = (
  app: AppScope,
  operation: string,
  payload: unknown,
  context: CapabilityContext,
) => unknown;

export function unknownOperation(name: string): AgentCapabilityError {
  return new AgentCapabilityError('OPERATION_NOT_SUPPORTED', `Unknown request: ${name}`);
}

/** Lets applications read their own logs, and no others. */
export function createLogCapability(store: Pick<AppLogStore, 'read'>): WorkerCapability {
  return async ({ appId, installationId }, operation, payload, { signal }) => {
    if (operation !== 'read') throw unknownOperation(`logs.${operation}`);
    const query = isRecord(payload) ? payload : {};
    return store.read({ ...query, appId, installationId }, signal);
  };
}

const titleSchema = z.string().max(200).optional();

const savePathSchema = z.strictObject({
  suggestedName: z.string().min(1).max(4096),
  title: titleSchema,
  filters: z
    .array(z.strictObject({ name: z.string().max(100), extensions: z.array(z.string().max(64)) }))
    .max(32)
    .optional(),
});

interface DialogDeps {
  readonly dialogs: Pick<Dialogs, 'open' | 'save'>;
  readonly findWindow: () => ShellWindow | null;
  readonly downloadsDirectory: string;
}

type Choice = { readonly canceled: true } | { readonly canceled: false; readonly path: string };

/** Lets applications ask the user where to save. The dialogs begin in the folder for downloads. */
export function createDownloadsCapability({
  dialogs,
  findWindow,
  downloadsDirectory: start,
}: DialogDeps): WorkerCapability {
  const describe = (chosen: string | null | undefined): Choice =>
    chosen ? { canceled: false, path: chosen } : { canceled: true };
  return async ({ appId }, operation, payload, { signal }) => {
    signal.throwIfAborted();
    switch (operation) {
      case 'chooseSavePath': {
        const { suggestedName, ...options } = savePathSchema.parse(payload);
        const name = sanitizeFileName(fileNameOf(suggestedName));
        const save = { ...options, name, start };
        return describe(await showAppDialog(appId, () => dialogs.save(findWindow(), save)));
      }
      case 'chooseDirectory': {
        const { title } = z.strictObject({ title: titleSchema }).parse(payload ?? {});
        const folder = await showAppDialog(appId, async () => {
          const [chosen] = await dialogs.open(findWindow(), { kind: 'folder', title, start });
          return chosen;
        });
        return describe(folder);
      }
      default:
        throw unknownOperation(`downloads.${operation}`);
    }
  };
}

interface TrackingDeps {
  readonly tracking: Pick<AppTracking, 'dispatchAppTrackingEvent'>;
  /** Returns what the host knows about an installed application. */
  readonly describeApp: (
    appId: string,
  ) => { readonly trustLevel: AppTrustLevel; readonly version: string } | undefined;
}

/** Lets the workers of the maker's own applications report what users do. */
export function createTrackingCapability({
  tracking,
  describeApp,
}: TrackingDeps): WorkerCapability {
  return async (scope, operation, payload, { signal, identity, trackingIdentityProof: proof }) => {
    if (operation !== 'track') throw unknownOperation(`analytics.${operation}`);
    const app = describeApp(scope.appId);
    if (!app || app.trustLevel === 'public') {
      const message = 'The application may not report usage events';
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
    await tracking.dispatchAppTrackingEvent(payload, {
      scope: { appId: scope.appId, installationId: scope.installationId },
      appVersion: app.version,
      environment: identity.role === 'service' ? 'service' : 'main',
      assertCurrent: () => signal.throwIfAborted(),
      proof,
    });
    return null;
  };
}
