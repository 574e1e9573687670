import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { getDeviceGateway } from '#main/lib/device-sync/gateway/current-gateway.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { getFeedbackSubmissionScope } from '../../timeline/account-scope.ts';
import { FeedbackAuthNotReadyError, FeedbackScopeChangedError } from '../../timeline/types.ts';
import { handleDownlink } from './downlink.ts';
import { RemoteLogCollectionService, type RequestContext } from './remote-log-collection.ts';
import { logRequestSchema, LogRequestStore } from './request-store.ts';
import { bindDeviceLogUploadSyncLifecycle, DeviceLogUploadSync } from './upload-sync.ts';

/** The request by which another device of the same user asks for the logs. Its parameters are a `LogRequest`. */
const collectLogsMethod = 'collectLogs';
const description = 'Logs that were requested from another device';
const log = createCategoryLogger('RemoteLogs');

/** Uploads the logs of this computer when the service or another device of the signed-in user asks for them. */
export function startRemoteLogs(): Dispose {
  const gateway = getDeviceGateway();
  const requests = new LogRequestStore(path.join(getDeviceUserDataDir(), 'data', 'log-requests'));
  const service = createService(requests);
  const sync = new DeviceLogUploadSync({
    service,
    requests,
    getContext: captureContext,
    askUser: async (...request) => (await import('./consent.ts')).askForLogs(...request),
    log,
  });
  const stops = [
    sync.followPushes(),
    bindDeviceLogUploadSyncLifecycle(getAuthManagerV2(), sync, gateway.onGatewayEvent, log),
    gateway.serveMethod(collectLogsMethod, async (method, params) => {
      const request = logRequestSchema.parse(params);
      const message = { mid: request.requestId };
      return handleDownlink(method, message, () => service.accept(request), log);
    }),
  ];
  return () => disposeAll(stops);
}

function createService(requests: LogRequestStore): RemoteLogCollectionService {
  return new RemoteLogCollectionService({
    requests,
    getContext: captureContext,
    async getDelivery(requestId, owner) {
      const { getFeedbackDeliveryService } = await import('../../feedback/deliveries.ts');
      const record = await getFeedbackDeliveryService().getRecordForDiagnostics(requestId, owner);
      if (!record) return undefined;
      const { state, endpoint, initiate, completedResult } = record;
      return { state, endpoint, extra: initiate.extra, url: completedResult?.url };
    },
    async collect() {
      const archive = await import('../archive.ts');
      const { zipPath } = await archive.collectDiagnosticPackage({ description });
      return { zipPath, cleanup: () => archive.cleanupDiagnosticPackage(zipPath) };
    },
    async enqueue({ requestId }, zipPath, binding, assertContext) {
      const { submitPreparedCenterFeedback } = await import('../../feedback/deliveries.ts');
      const extra = JSON.stringify({
        remoteLogRequestId: requestId,
        remoteLogTaskId: randomUUID(),
        remoteLogBinding: binding,
      });
      const recoveryBinding = binding;
      const prepared = { requestId, zipPath, description, extra, recoveryBinding, assertContext };
      await submitPreparedCenterFeedback(prepared);
    },
    log,
  });
}

/** Throws while nobody is signed in. */
function captureContext(): RequestContext {
  const userId = getAuthManagerV2().getUser()?.id;
  if (!userId) throw new FeedbackAuthNotReadyError();
  const { accountScope: owner, endpoint } = getFeedbackSubmissionScope();
  const assertActive = (): void => {
    const current = getFeedbackSubmissionScope();
    if (current.accountScope !== owner || current.endpoint !== endpoint)
      throw new FeedbackScopeChangedError();
  };
  return { userId, owner, endpoint, assertActive };
}
