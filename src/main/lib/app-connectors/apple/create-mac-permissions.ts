import { homedir } from 'node:os';
import { missingMacNotifier } from '#main/lib/desktop/notifications/mac-notifier.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { MacPermissions } from './mac-permissions.ts';

export function createMacPermissions(platform: string, log: CategoryLogger): MacPermissions {
  return new MacPermissions({
    platform,
    home: homedir(),
    runProgram,
    async checkNotification() {
      const answer = await missingMacNotifier.queryAuthorizationStatus?.();
      return answer?.status === 'authorized';
    },
    log,
  });
}
