import { readFile } from 'node:fs/promises';
import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import {
  buildNoProxySummary,
  getNoProxyValueFromEnvironment,
} from '#main/lib/network/bypass-list.ts';
import { NETWORK_ATTEMPT_LOG_MARKER } from '#main/lib/network/observation/attempt-log.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { isRecord, parseJson } from '#shared/json.ts';

interface RouteTableOptions {
  platform?: string;
  runProgram?: RunProgram;
  signal?: AbortSignal;
  timeoutMs?: number;
  outputLimitBytes?: number;
  now?: () => number;
}

interface NetworkReportSources {
  getRegionCachePath: () => string | undefined;
  getDnsCacheSummary: () => Promise<Record<string, unknown>>;
  collectRouteTable?: typeof collectLocalRouteTable;
}

function getRouteTableCommands(platform: string): [file: string, ...args: string[]][] {
  switch (platform) {
    case 'darwin':
      return [
        ['netstat', '-rn'],
        ['route', '-n', 'get', 'default'],
      ];
    case 'linux':
      return [
        ['ip', 'route', 'show', 'table', 'all'],
        ['ip', '-6', 'route', 'show', 'table', 'all'],
      ];
    case 'win32':
      return [['route', 'PRINT']];
    default:
      return [];
  }
}

/** Describes the network around the application, without the addresses of proxies. */
export async function generateNetworkDiagnosticReport({
  getRegionCachePath,
  getDnsCacheSummary,
  collectRouteTable = collectLocalRouteTable,
}: NetworkReportSources) {
  const [regionCache, dnsCacheSummary, routeTable] = await Promise.all([
    getRegionCacheDiagnosticsSummary(getRegionCachePath()),
    getDnsCacheSummary(),
    collectRouteTable(),
  ]);
  return { envSummary: getReportEnvVars(), regionCache, dnsCacheSummary, routeTable };
}

/** Says which proxy variables are set. */
export function getReportEnvVars(environment: NodeJS.ProcessEnv = process.env) {
  const isSet = (name: string): boolean =>
    Boolean(environment[name] || environment[name.toLowerCase()]);
  return {
    HTTPS_PROXY: isSet('HTTPS_PROXY'),
    HTTP_PROXY: isSet('HTTP_PROXY'),
    ALL_PROXY: isSet('ALL_PROXY'),
    NO_PROXY: buildNoProxySummary(getNoProxyValueFromEnvironment(environment)),
    DEVIZOVEV_NETWORK_RUNTIME_DISABLED: environment.DEVIZOVEV_NETWORK_RUNTIME_DISABLED === '1',
  };
}

/** Summarises the cached answer of the region service. Returns null without a readable one. */
export async function getRegionCacheDiagnosticsSummary(file: string | undefined) {
  const cache = file && parseJson(await readFile(file, 'utf8').catch(() => ''));
  if (!isRecord(cache)) return null;
  const { endpoint, updatedAt, fallbackIpMap } = cache;
  return {
    ...(typeof endpoint === 'string' && endpoint && { endpoint: sanitizeLogUrl(endpoint) }),
    ...(typeof updatedAt === 'number' && { updatedAt }),
    fallbackDomains: Object.entries(isRecord(fallbackIpMap) ? fallbackIpMap : {}).map(
      ([domain, addresses]) => {
        const ips: unknown[] = Array.isArray(addresses) ? addresses : [];
        return { domain, ipCount: ips.length, ips };
      },
    ),
  };
}

/** Reads the routes of this computer. A command that fails is part of the result. */
export async function collectLocalRouteTable({
  platform = process.platform,
  runProgram: run = runProgram,
  signal,
  timeoutMs = 3000,
  outputLimitBytes = 256 * 1024,
  now = Date.now,
}: RouteTableOptions = {}) {
  const options = { signal, timeout: timeoutMs, maxOutput: outputLimitBytes };
  const commands = await Promise.all(
    getRouteTableCommands(platform).map(async ([file, ...args]) => {
      const result = await run(file, args, options);
      const { exitCode, stdout, stderr, truncated } = result;
      const error = result.timedOut ? 'Timed out' : stderr.trim();
      const hasFailed = exitCode !== 0;
      return {
        command: [file, ...args].join(' '),
        exitCode,
        ...(hasFailed && { error: error || 'Failed' }),
        truncated,
        output: stdout,
      };
    }),
  );
  const successCount = commands.filter(({ exitCode }) => exitCode === 0).length;
  return {
    collectedAt: new Date(now()).toISOString(),
    platform,
    commands,
    summary: {
      commandCount: commands.length,
      successCount,
      failureCount: commands.length - successCount,
    },
    truncated: commands.some(({ truncated }) => truncated),
  };
}

/** Returns the last `max` requests that the lines of a main log record. */
export function extractNetworkAttemptsFromLogContent(
  text: string,
  max = 200,
): Record<string, unknown>[] {
  const attempts = text.split(/\r?\n/).flatMap((line) => {
    const marker = line.indexOf(NETWORK_ATTEMPT_LOG_MARKER);
    const start = marker < 0 ? marker : line.indexOf('{', marker);
    const attempt = start < 0 ? undefined : parseJson(line.slice(start));
    return isRecord(attempt) ? [attempt] : [];
  });
  return max > 0 ? attempts.slice(-max) : [];
}
