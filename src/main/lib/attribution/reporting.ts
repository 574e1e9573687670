import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { collectClientSecurityContext } from '#main/auth/device-token/client-security-context.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { readDesktopGrowthSource } from '#main/lib/observability/usage/desktop-growth.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import { getGrowthQueryEndpoint, reportPath } from './endpoints.ts';
import { DesktopGrowthReportService } from './growth-report-service.ts';

const channelRetryMs = 5000;
const retryMs = 30_000;

const reporters = new Map<string, DesktopGrowthReportService>();

/**
 * Returns the reporter of a campaign, or undefined if there is nobody to report to. `suffix` separates the journals of
 * different purposes.
 */
export function getDesktopGrowthReporter(
  attributionId: string | null,
  givenEndpoint?: URL,
  suffix = givenEndpoint ? '-login' : '',
  { isPackaged = buildValues.isPackaged, directory = getDeviceUserDataDir() } = {},
): DesktopGrowthReportService | undefined {
  const base = isPackaged ? (givenEndpoint ?? getGrowthQueryEndpoint()) : undefined;
  if (!base) return undefined;
  const endpoint = new URL(reportPath, base);
  const key = `${sha256Hex(`${endpoint.href}\n${attributionId ?? ''}`)}${suffix}`;
  const known = reporters.get(key);
  if (known) return known;
  const reporter = new DesktopGrowthReportService({
    endpoint,
    attributionId,
    file: path.join(directory, 'growth', `${key}.json`),
    deviceId: getMachineId,
    security: collectClientSecurityContext,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    log: createCategoryLogger('GrowthAttribution'),
  });
  reporters.set(key, reporter);
  return reporter;
}

interface ReportingDeps {
  isPackaged: boolean;
  readSource: typeof readDesktopGrowthSource;
  getReporter: (
    attributionId: string | null,
  ) => Pick<DesktopGrowthReportService, 'captureFirstOpen'> | undefined;
}

let running: Dispose | undefined;

/**
 * Reports the first start of this installation, and tries again until the service has answered. The returned function
 * ends that when the application quits.
 */
export function startDesktopGrowthReporting({
  isPackaged = buildValues.isPackaged,
  readSource = readDesktopGrowthSource,
  getReporter = getDesktopGrowthReporter,
}: Partial<ReportingDeps> = {}): Dispose {
  if (running) return running;
  let retry: NodeJS.Timeout | undefined;
  let deferred: NodeJS.Timeout | undefined;
  let reporter: ReturnType<ReportingDeps['getReporter']>;
  const stop = (): void => {
    clearInterval(retry);
    running = undefined;
  };
  const startDeferred = (): void => {
    if (!deferred) return;
    clearTimeout(deferred);
    deferred = undefined;
    try {
      reporter = getReporter(readSource().source?.attributionId ?? null);
      reporter?.captureFirstOpen();
    } catch {
      // The next start tries again.
    }
  };
  try {
    const { source, cfgUnavailable } = readSource();
    if (isPackaged && cfgUnavailable) {
      // The installer may still be writing the configuration that names the campaign.
      deferred = setTimeout(startDeferred, channelRetryMs).unref();
    } else {
      reporter = getReporter(source?.attributionId ?? null);
      if (!reporter?.captureFirstOpen()) return stop;
    }
    retry = setInterval(() => {
      if (!deferred && !reporter?.captureFirstOpen()) stop();
    }, retryMs).unref();
  } catch {
    // Reporting must never disturb the start.
    return stop;
  }
  running = () => {
    stop();
    startDeferred();
  };
  return running;
}

/** Reports that the signed-in user has seen the home page. Never rejects. */
export async function reportDesktopGrowthHomepageExposure({
  getUserId = () => getAuthManagerV2().getUser()?.id,
  readSource = readDesktopGrowthSource,
  getReporter = (attributionId: string | null) =>
    getDesktopGrowthReporter(attributionId, undefined, '-homepage'),
} = {}): Promise<void> {
  try {
    const userId = getUserId();
    if (!userId) return;
    const reporter = getReporter(readSource().source?.attributionId ?? null);
    reporter?.homepageRegistrationSucceeded(userId);
    await reporter?.flush();
  } catch {
    // The report stays in the journal.
  }
}
