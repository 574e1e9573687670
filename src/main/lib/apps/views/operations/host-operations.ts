import { existsSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { sanitizeFileName } from '#main/lib/app-connectors/worker-kit/file-names.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { captureFileAccess } from '#main/lib/files/access/file-access-scope.ts';
import { assertFileIsFree } from '#main/lib/files/applications/held-files.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { getChatWorkspace } from '../../host/invocation-context.ts';
import { getFileViewerRuntime } from '../files/file-viewer-runtime.ts';
import { AppAlertService, createAlertOperation } from './app-alerts.ts';
import { showAppDialog } from './app-dialogs.ts';
import { createLegacyChatOperations } from './legacy-chat.ts';
import { createSessionOperation } from './app-sessions.ts';
import { AppToastService, createToastOperations, FeedbackWindows } from './app-toasts.ts';
import { AppTracking, createTrackingOperation } from './app-tracking.ts';
import { createFileOperations, FileSaveOperation } from './view-files.ts';
import { defineViewOperation, type ViewCaller, ViewOperations } from './view-operations.ts';

interface HostOperations {
  readonly operations: ViewOperations;
  readonly toasts: AppToastService;
  readonly alerts: AppAlertService;
  readonly feedbackWindows: FeedbackWindows;
  readonly tracking: AppTracking;
}

let instance: HostOperations | undefined;

/** Returns what the host itself does for the views of applications. */
export function getHostOperations(): HostOperations {
  instance ??= createHostOperations();
  return instance;
}

function createHostOperations(): HostOperations {
  const toasts = new AppToastService();
  const alerts = new AppAlertService();
  const feedbackWindows = new FeedbackWindows();
  const tracking = new AppTracking({
    readIdentity,
    send: ({ event_type: eventType, ...event }, canDeliver) =>
      trackingService.trackImmediate(
        { ...event, event_type: String(eventType) },
        undefined,
        canDeliver,
      ),
  });
  const files = new FileSaveOperation({
    viewers: {
      resolveMainFile: (...request) => getFileViewerRuntime().viewers.resolveMainFile(...request),
    },
    chooseSavePath,
    assertFileIsFree,
  });
  const operations = new ViewOperations([
    ...createToastOperations(toasts, feedbackWindows),
    createAlertOperation(alerts, feedbackWindows),
    createSessionOperation(feedbackWindows),
    ...createLegacyChatOperations(feedbackWindows, getChatWorkspace),
    createTrackingOperation(tracking),
    defineViewOperation('ui.view.getInput', z.strictObject({}), ({ input }) => input),
    ...createFileOperations(files),
  ]);
  return { operations, toasts, alerts, feedbackWindows, tracking };
}

function readIdentity(): string | undefined {
  try {
    const { identityKey, activationId } = captureLocalIdentityScope();
    return JSON.stringify([identityKey, activationId]);
  } catch {
    return undefined;
  }
}

async function chooseSavePath(
  { scope, origin }: ViewCaller,
  suggested: string,
): Promise<string | null> {
  const { dialogs, windows } = getShell();
  const window = windows.all().find(({ page }) => page.id === origin.webContentsId) ?? null;
  const name = sanitizeFileName(fileNameOf(suggested));
  const file = await showAppDialog(scope.appId, () =>
    dialogs.save(window, { name, start: getDownloadsDirectory() }),
  );
  // Only what exists has an owner.
  if (file) captureFileAccess()?.assertPath(existsSync(file) ? file : path.dirname(file));
  return file;
}
