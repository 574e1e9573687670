import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import {
  getAutoReviewer,
  getAutoReviewRegistry,
  registerReviewRedaction,
} from '#main/lib/permissions/auto-review/auto-review.ts';
import { redactCommandSecrets } from '#main/lib/permissions/command-intent/command-secrets.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { registerSecretReleases } from '#main/lib/permissions/secret-release.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { ApprovalAudit } from './records/approval-audit.ts';
import { closeSecurityCenterDatabase } from './records/security-database.ts';
import { trackReviewRequest } from './records/security-tracking.ts';
import { createSecretReleases } from './secret-releases.ts';
import { registerSecurityCenterFeatures } from './security-gate.ts';
import { onDetectionSettingChanged } from './security-settings.ts';
import { getSensitiveData, isDetectionEnabled } from './sensitive-data.ts';
import { redactProtectedSecrets } from './vault/vault.ts';

/** Switches the security centre on and lets it follow approvals, reviews and identity changes. */
export function startSecurityCenter(): Dispose {
  registerSecurityCenterFeatures();
  const { detector, submissions } = getSensitiveData();
  const audit = new ApprovalAudit({
    isAutoReviewActive: (subChatId) => getAutoReviewRegistry().isAutoReviewActive(subChatId),
    redact: (text) => redactCommandSecrets(redactProtectedSecrets(text)),
  });
  const disposals = [
    runtimeInteractionCoordinator.onSettled(({ interaction, resolution }) =>
      audit.recordApprovalDecision(interaction, resolution),
    ),
    getAutoReviewer().onReviewed((review) => {
      const { answer, measurement, startedAt } = review;
      audit.noteReview(review);
      trackReviewRequest(
        measurement,
        startedAt,
        answer?.allowed === true,
        answer?.result,
        answer?.userWait ?? measurement.userWait,
      );
    }),
    registerReviewRedaction(redactProtectedSecrets),
    registerSecretReleases(createSecretReleases()),
    onDetectionSettingChanged(() => {
      if (!isDetectionEnabled()) detector.stop();
    }),
    onIdentityChanged(getAuthManagerV2(), () => submissions.cancel()),
    () => submissions.cancel(),
    () => detector.stop(),
    closeSecurityCenterDatabase,
  ];
  return () => disposeAll(disposals);
}
