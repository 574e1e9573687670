import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getDeviceUserDataDir, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { getFeedbackDeliveryService } from '../feedback/deliveries.ts';
import { getFeedbackSubmissionScope, isFeedbackAccountPending } from './account-scope.ts';
import { DismissedReminders } from './dismissed-reminders.ts';
import { FeedbackNotices } from './notices.ts';
import { getFeedbackTimelines, tryGetFeedbackDiagnosticRecorder } from './timelines.ts';

const notices = new LazyService(
  () =>
    new FeedbackNotices({
      recorder: tryGetFeedbackDiagnosticRecorder,
      timelines: getFeedbackTimelines(),
      reminders: new DismissedReminders(path.join(getDeviceUserDataDir(), 'feedback')),
      getSubmissionScope: getFeedbackSubmissionScope,
      isAccountPending: isFeedbackAccountPending,
      // Pages ask for the context all the time, which needs no deliveries.
      get deliveries() {
        return getFeedbackDeliveryService();
      },
      async listPackageFiles(options) {
        const { listDiagnosticPackageFiles } = await import('../archive/archive.ts');
        return listDiagnosticPackageFiles(options);
      },
      getWorkspaceRoot() {
        const { scope } = getAuthManagerV2().getLocalIdentityStatus();
        // Feedback can be given before signing in.
        return scope
          ? pathManager.getChatWorkspacePath(scope.identityKey)
          : pathManager.getDefaultWorkspacePath();
      },
    }),
);

export const getFeedbackNotices = notices.get;
