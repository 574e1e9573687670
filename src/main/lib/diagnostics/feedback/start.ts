import { existsSync } from 'node:fs';
import path from 'node:path';
import { postLoginHookManager } from '#main/auth/post-login/hook-manager.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { followFeedbackDeliveryService, getFeedbackDeliveryService } from './deliveries.ts';

/** Continues the deliveries that the last run has left, and again after each sign-in. */
export async function startFeedbackDeliveryRecovery(): Promise<Dispose> {
  // Most users have never sent feedback, and need none of this.
  const hasRecords = () => existsSync(path.join(getDeviceUserDataDir(), 'feedback-deliveries'));
  postLoginHookManager.register({
    name: 'feedback-direct-upload-recovery',
    async onLogin() {
      if (hasRecords()) await getFeedbackDeliveryService().resume('login');
    },
  });
  const stop = followFeedbackDeliveryService((service) => () => service.dispose());
  if (hasRecords()) await getFeedbackDeliveryService().resume('start');
  return stop;
}
