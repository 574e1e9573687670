import { readFileSync } from 'node:fs';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { APP_ID, CHANNEL, getApplicationVersion } from '#main/lib/config/release.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { readDestination } from '#main/lib/desktop/window-services/performance.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { StandardAudit } from '#main/lib/observability/audit/standard-audit.ts';
import { createStandardCompositeTransport } from '#main/lib/observability/audit/standard-composite-transport.ts';
import { provideMetricsCollector } from '#main/lib/observability/collaboration/metrics-collector.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { installTrackingTransports } from '#main/lib/observability/tracking-transport.ts';
import { provideDesktopPerformanceWorker } from '#main/lib/observability/usage/performance/current-worker.ts';
import { DesktopPerformanceWorker } from '#main/lib/observability/usage/performance/performance-host.ts';
import {
  collectorUrl,
  type ReportDestination,
  ReportPipe,
} from '#main/lib/observability/usage/report-pipe.ts';
import { TallyoTransport } from '#main/lib/observability/usage/tallyo-transport.ts';
import {
  createCollectorVorpSdk,
  VorpMonitoring,
} from '#main/lib/observability/usage/vorp-monitoring.ts';
import { installUserMonitoring } from '#main/lib/observability/user-monitoring.ts';
import { getStartupMs } from '#main/lib/system/lifecycle/first-drawing.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import {
  type AsyncDispose,
  type Dispose,
  disposeAll,
  DisposableStore,
} from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { connectAudit } from './connect-audit.ts';
import { readAnalyticsSecret, readCollectorSecret } from './settings.ts';

const defaultTenant = 'nuvikwork';
const metricsTimeoutMs = 10_000;

export interface UsageReportConnection {
  status: ReportPipe['status'];
  audit: StandardAudit['kinds'];
  /** Drops what waits, and stops sending at once. */
  discard: Dispose;
  dispose: AsyncDispose;
}

/** Reports events, audit records, crashes and performance to the collector, until disposed. */
export function connectUsageReports(destination: ReportDestination): UsageReportConnection {
  const log = createCategoryLogger('UsageReports');
  const closing = new DisposableStore();
  const accounts = getAuthManagerV2();
  const fetch: ReturnType<ReturnType<typeof getNetworkRuntime>['getFetch']> = (...request) =>
    getNetworkRuntime().getFetch()(...request);
  const getOrgId = (): string | null | undefined => accounts.getUser()?.orgId;
  const pipes: ReportPipe[] = [];
  const createPipe = (to: ReportDestination): ReportPipe => {
    const pipe = new ReportPipe({
      destination: to,
      fetch,
      resource: {
        'service.name': 'nuvikwork-desktop',
        'service.version': getApplicationVersion(),
        'service.instance.id': getMachineId(),
        'os.type': process.platform,
      },
      log,
    });
    pipes.push(pipe);
    closing.add(() => pipe.close());
    return pipe;
  };
  const pipe = createPipe(destination);

  const tallyo = new TallyoTransport({
    pipe,
    getOrgId,
    getIdentityKey: () => accounts.getLocalIdentityStatus().scope?.identityKey,
    getCredentials: () => ({ appId: APP_ID, apiSecret: readAnalyticsSecret() }),
    getCrashEndpoint: () =>
      AppProfile.bizSource('tracking', 'nativeTallyoEndpoint') || collectorUrl(destination, 'logs'),
    log,
  });

  const { standardAudit, httpAudit } = connectAudit({
    destination,
    pipe,
    createPipe,
    closing,
    log,
  });
  const standardComposite = createStandardCompositeTransport(tallyo, standardAudit);
  closing.add(
    installTrackingTransports({ tallyo, standardComposite, httpAudit }, 'standardComposite'),
  );
  // Nobody waits for a transport that is replaced, but its records must be on the disk before the application quits.
  closing.add(() => httpAudit.shutdown());

  const sdk = createCollectorVorpSdk(pipe, onPageCrashed);
  const monitoring = new VorpMonitoring({ sdk, isReporting: buildValues.isPackaged, log });
  monitoring.initVorp({
    endpoint: AppProfile.bizSource('rum', 'endpoint') || collectorUrl(destination, 'logs'),
    version: getApplicationVersion(),
    properties: { channel: CHANNEL, platform: process.platform, arch: process.arch },
  });
  closing.add(installUserMonitoring(monitoring));
  closing.add(sdk.dispose);

  startPerformanceWorker(destination, fetch, closing);
  return {
    get status() {
      return pipe.status;
    },
    get audit() {
      return standardAudit.kinds;
    },
    discard: () => pipes.forEach((one) => one.discard()),
    dispose: () => closing.dispose(),
  };
}

/** Calls the listener whenever the process of a window's page has crashed. */
function onPageCrashed(listener: () => void): Dispose {
  const { windows } = getShell();
  const follow = ({ page }: ShellWindow): Dispose => page.onCrashed(listener);
  const subscriptions = windows.all().map(follow);
  subscriptions.push(windows.onCreated((window) => void subscriptions.push(follow(window))));
  return () => disposeAll(subscriptions);
}

function startPerformanceWorker(
  destination: ReportDestination,
  fetch: ConstructorParameters<typeof DesktopPerformanceWorker>[0]['fetch'],
  closing: DisposableStore,
): void {
  const endpoints = getServiceEndpoints();
  const builtIn = endpoints.getDeclaredServices()?.brontelMetrics;
  const target = readDestination(
    { tenant: builtIn?.tenant ?? defaultTenant },
    {
      endpoint: collectorUrl(destination, 'metrics'),
      tenant: endpoints.readVariable('NUVIKWORK_METRICS_TENANT'),
      tokenFile: readCollectorSecret(destination.url, 'NUVIKWORK_METRICS_TOKEN_FILE'),
    },
  );
  if (!target) return;
  const { endpoint, tenant, tokenFile } = target;
  const getHeaders = () => ({
    ...destination.headers,
    ...(tokenFile && { authorization: `Bearer ${readFileSync(tokenFile, 'utf8').trim()}` }),
  });
  const appStage = endpoints.getDeploymentEnvironment() === 'production' ? 'PROD' : 'PRE_PUBLISH';
  closing.add(
    provideMetricsCollector({
      attributes: { tenant__: tenant, app_stage: appStage, app_version: getApplicationVersion() },
      async send(body) {
        const response = await fetch(endpoint, {
          method: 'POST',
          headers: { ...getHeaders(), 'Content-Type': 'application/x-protobuf' },
          body: new Uint8Array(body),
          redirect: 'error',
          signal: AbortSignal.timeout(metricsTimeoutMs),
        });
        await response.body?.cancel();
        if (!response.ok) throw new Error('The collector refused the metrics');
      },
    }),
  );
  const worker = new DesktopPerformanceWorker({
    fetch,
    getHeaders,
    log: createCategoryLogger('DesktopPerformance'),
  });
  const accounts = getAuthManagerV2();
  const configure = (): void => {
    const account = accounts.getCommittedAuthContextSnapshot();
    worker.configure({
      tenant,
      appStage,
      identity: account
        ? {
            uid: account.accountId,
            org_id: account.orgId ?? '',
            authContextGeneration: account.authContextGeneration,
            identityVersion: account.identityVersion,
            profileGeneration: account.profileGeneration,
          }
        : undefined,
      endpoint,
      appVersion: getApplicationVersion(),
      platform: process.platform,
      instance: getMachineId(),
    });
  };
  configure();
  closing.add(() => worker.close());
  closing.add(onIdentityChanged(accounts, configure));
  closing.add(
    provideDesktopPerformanceWorker({
      post: (message) =>
        worker.post(
          message.kind === 'ready' ? { ...message, durationMs: getStartupMs() } : message,
        ),
    }),
  );
}
