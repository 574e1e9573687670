import { tmpdir } from 'node:os';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { buildValues } from '#shared/build-values.ts';
import { feedbackArchiveName } from '#shared/diagnostics/feedback-wire.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { BUSINESS_OPERATION_EVENTS } from '#shared/tracking-events/resources.ts';
import {
  getFeedbackDiagnosticAccountScope,
  getFeedbackSubmissionScope,
} from '../timeline/account-scope.ts';
import { tryGetFeedbackDiagnosticRecorder } from '../timeline/timelines.ts';
import { ANONYMOUS_FEEDBACK_SCOPE } from '../timeline/types.ts';
import { FeedbackPendingStore } from './pending-store.ts';
import { FeedbackSubmissionService } from './submission-service.ts';
import type { FeedbackSubmission } from './submission.ts';
import { FeedbackSubmissionFiles } from './task-files.ts';
import { FeedbackNetworkTransport } from './transport.ts';
import { type FeedbackInitiate, type FeedbackRecord, REMOTE_LOG_ORIGIN } from './types.ts';

const service = new LazyService(() => {
  const log = createCategoryLogger('Feedback');
  const userDataPath = getDeviceUserDataDir();
  return new FeedbackSubmissionService({
    diagnostics: tryGetFeedbackDiagnosticRecorder,
    store: new FeedbackPendingStore({
      userDataPath,
      safeStorage: identitySafeStorage,
      isRelease: buildValues.isPackaged,
      log,
    }),
    files: new FeedbackSubmissionFiles(userDataPath, tmpdir()),
    getScope: getFeedbackSubmissionScope,
    getAccountScope: getFeedbackDiagnosticAccountScope,
    transport: (record, assertCurrent, signal) =>
      new FeedbackNetworkTransport({
        record,
        anonymous: record.accountScope === ANONYMOUS_FEEDBACK_SCOPE,
        assertCurrent,
        signal,
      }),
    onError(error) {
      log.warn('Feedback background delivery paused', { error: errorMessage(error) });
    },
    onOperationResult({ operationId, startedAt }, result) {
      trackingService.track({
        event_type: BUSINESS_OPERATION_EVENTS.FEEDBACK_UPLOAD_RESULT,
        operation_id: operationId,
        duration_ms: Date.now() - startedAt,
        ...result,
      });
    },
  });
});

export const getFeedbackDeliveryService = service.get;
export const followFeedbackDeliveryService = service.follow;

/** Returns the fields of new feedback that say where it comes from. The archive's facts follow once it is stored. */
export function describeFeedbackSource(
  requestId: string,
  description: string,
  extra: string,
): Pick<FeedbackSubmission, 'chain' | 'initiate'> {
  const user = getAuthManagerV2().getUser();
  const version = getApplicationVersion() || 'dev';
  const initiate: FeedbackInitiate = {
    request_id: requestId,
    file_name: feedbackArchiveName,
    file_size: 0,
    file_sha256: '',
    description,
    extra,
    ide_type: 'dovri_work',
    ide_version: version,
    plugin_version: version,
    ...(user && { user_id: user.id }),
    ...(user?.orgId && { org_id: user.orgId }),
    ...(user?.name && { user_name: user.name }),
  };
  return { chain: supportsDirectUpload() ? 'direct' : 'legacy', initiate };
}

/** An organisation's own service has no separate storage. */
function supportsDirectUpload(): boolean {
  return !AppProfile.isCustomerProfile;
}

interface PreparedFeedback {
  requestId: string;
  /** May be deleted as soon as the feedback is submitted. */
  zipPath: string;
  description: string;
  /** A JSON text. */
  extra: string;
  /** Identifies the request for logs, so that a repeated submission continues an interrupted one. */
  recoveryBinding: string;
  /** Throws once the request is not valid any more. */
  assertContext: () => void;
}

/** Submits an archive that was prepared for the product's support. Returns once it is stored. */
export async function submitPreparedCenterFeedback(
  prepared: PreparedFeedback,
): Promise<FeedbackRecord> {
  const { requestId, zipPath, description, extra, recoveryBinding, assertContext } = prepared;
  assertContext();
  const scope = getFeedbackSubmissionScope();
  const { accountScope, endpoint } = scope;
  const binding = JSON.stringify([accountScope, endpoint, requestId, recoveryBinding]);
  const record = await getFeedbackDeliveryService().enqueue({
    ...scope,
    requestId,
    zipPath,
    imagePaths: [],
    origin: REMOTE_LOG_ORIGIN,
    assertContext,
    attachmentRecoveryBinding: sha256Hex(binding),
    ...describeFeedbackSource(requestId, description, extra),
  });
  assertContext();
  return record;
}
