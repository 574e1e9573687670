import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { getActiveTrackingTransport } from '#main/lib/observability/tracking-transport.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { followArtifactSpace, getArtifactSpace } from './artifact-space.ts';
import { startLocalArtifactIndexRuntime } from './local/index-runtime.ts';
import { ArtifactMetrics } from './metrics/artifact-metrics.ts';
import { getArtifactMetricsGate, registerArtifactMetricsFeature } from './metrics/metrics-gate.ts';

/** Indexes and counts the artifacts of turns until disposed. */
export function startArtifactSpace(): Dispose {
  const disposals = [
    startLocalArtifactIndexRuntime(() => getArtifactSpace().index),
    followArtifactSpace(({ index, uploadJobs }) => {
      const stop = getAuthManagerV2().onAuthContextChanged(() => index.invalidateStale());
      const stopCounting = identitySwitchTasks.register({
        count: () => uploadJobs.list().filter(({ status }) => status === 'uploading').length,
        stop: async () => uploadJobs.dispose(),
      });
      return () =>
        disposeAll([stop, stopCounting, () => index.dispose(), () => uploadJobs.dispose()]);
    }),
    ...startMetrics(),
  ];
  return () => disposeAll(disposals);
}

function startMetrics(): Dispose[] {
  const { extensions } = getChatSessions();
  const metrics = new ArtifactMetrics({
    getGate: getArtifactMetricsGate,
    getAccount: () => getAuthManagerV2().getCommittedAuthContextSnapshot(),
    getTransport: getActiveTrackingTransport,
    send: (event, deliveryGuard) => trackingService.trackImmediate(event, undefined, deliveryGuard),
  });
  return [
    addGateFeature(registerArtifactMetricsFeature),
    extensions.scopes.register(({ chatId, subChatId, source }) =>
      metrics.beginLocalArtifactMetricsTurn(chatId, subChatId, source),
    ),
    extensions.artifactCardObservers.register((subChatId, ...card) =>
      metrics.observeOnlineArtifactCard(metrics.findLocalArtifactMetricsTurn(subChatId), ...card),
    ),
    extensions.consumers.register({
      onEvent({ subChatId, assistantMessageId }, event) {
        if (event.type !== 'artifact-available' || event.artifact.metadata?.kind === 'changed')
          return;
        metrics.observeCommittedLocalArtifact(
          metrics.findLocalArtifactMetricsTurn(subChatId),
          event.artifact,
          assistantMessageId,
        );
      },
    }),
  ];
}
