import { collaborationDiagnostics } from '#main/lib/observability/collaboration/collaboration-diagnostics.ts';
import { findMetricsCollector } from '#main/lib/observability/collaboration/metrics-collector.ts';
import {
  captureCollaborationBrontelGuard,
  getCollaborationMetrics,
  readMetricsDeployment,
} from './operation-metrics.ts';

export type StabilityReport = (
  eventName: 'collaboration_protocol_event' | 'collaboration_reconnected',
  fields: { readonly event?: string; readonly durationMs?: number; readonly [id: string]: unknown },
) => Promise<void>;

const recoveryBoundaries = [0.1, 0.25, 0.5, 1, 2, 5, 10, 15, 30, 60, 120];
const faultWords = /failed|rejected|exhausted|withheld/;

/** Returns the function that reports how stable the connection to the spaces is. It never rejects. */
export function createCollaborationStabilityReporter(
  account: Parameters<typeof captureCollaborationBrontelGuard>[0],
  isCurrent: () => boolean,
): StabilityReport {
  let instruments: ReturnType<typeof createInstruments> | undefined;
  const measure: StabilityReport = async (eventName, { event, durationMs }) => {
    const isOwn = findMetricsCollector()
      ? captureCollaborationBrontelGuard(account, readMetricsDeployment())
      : undefined;
    if (!isOwn) return;
    const guard = (): boolean => isOwn() && isCurrent();
    instruments ??= createInstruments();
    if (eventName === 'collaboration_protocol_event' && event === 'channel.repair.exhausted')
      instruments.countExhausted(guard);
    if (eventName === 'collaboration_reconnected' && durationMs !== undefined && durationMs >= 0)
      instruments.recordRecovery(durationMs / 1000, guard);
  };
  return async (eventName, fields) => {
    const { event = eventName } = fields;
    collaborationDiagnostics.recordProtocol(event, {
      isFault: faultWords.test(event),
      ids: fields,
    });
    // What cannot be measured has happened all the same.
    await measure(eventName, fields).catch(() => {});
  };
}

function createInstruments() {
  const metrics = getCollaborationMetrics();
  return {
    countExhausted: metrics.createCounter(
      'nuvikwork_collaboration_sync_repair_exhausted',
      'Sync repairs that exhausted retries',
    ),
    recordRecovery: metrics.createHistogram('nuvikwork_collaboration_recovery_duration_seconds', {
      description: 'Time from collaboration disconnection to reconnect',
      boundaries: recoveryBoundaries,
    }),
  };
}
