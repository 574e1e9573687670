import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { Notifications } from '#platform/shell/api.ts';
import { buildWindowsToastXml, type NotificationRequest } from './activation-uri.ts';

export type NotificationOutcome = Awaited<ReturnType<Notifications['show']>>;

/** Shows a notification until it is closed or `signal` aborts. */
export type DisplayNotification = (
  request: NotificationRequest,
  signal: AbortSignal,
) => Promise<NotificationOutcome>;

interface Deps {
  notifications: Pick<Notifications, 'show'>;
  runProgram: RunProgram;
  /** The program that shows notifications on Windows. */
  helperPath: string;
  platform: NodeJS.Platform;
}

/** Returns how the system shows notifications. Windows reports a click as a link, also after a restart. */
export function createNotificationDisplay({
  notifications,
  runProgram,
  helperPath,
  platform,
}: Deps): DisplayNotification {
  return async (request, signal) => {
    const toast = buildWindowsToastXml(request, platform);
    if (toast !== undefined) {
      const { exitCode } = await runProgram(helperPath, ['--show-toast'], { input: toast, signal });
      if (exitCode === 0) return 'closed';
    }
    const { title, body, silent } = request;
    return notifications.show({ title, body, silent, signal });
  };
}

/** Returns the path of the program that shows notifications on Windows and knows whether badges are allowed. */
export function windowsNotificationHelper(): string {
  return path.join(applicationDirectory(), 'resources/windows/notification-helper.exe');
}
