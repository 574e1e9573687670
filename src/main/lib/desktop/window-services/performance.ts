import path from 'node:path';
import { isMetricsEndpoint } from '#main/lib/observability/usage/performance/export-config.ts';
import type { PerformanceMessage } from '#main/lib/observability/usage/performance/run-indicators.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { desktopPerformanceReportSchema } from '#shared/desktop-api/window-services.ts';

const maxWindows = 16;
const shortestInterval = 1000;

interface Deps {
  /** Returns undefined while nothing collects the figures. */
  getWorker: () => { post: (message: PerformanceMessage) => void } | undefined;
  /** Returns a time in milliseconds that never goes back. */
  now?: () => number;
}

interface WindowRecord {
  window: ShellWindow;
  heartbeatAt: number;
  lastReportAt: number;
  lastInteractionAt: number;
  /** Counts the documents that the window has shown. */
  generation: number;
  /** Names the current document in its reports. */
  probeGeneration: number;
  heapUsed?: number;
  heapLimit?: number;
}

/** Takes the pages' reports about how fast they react, and drops those that come too often or too late. */
export class DesktopPerformanceMonitor {
  readonly #deps: Deps;
  readonly #records = new Map<number, WindowRecord>();
  readonly #now: () => number;
  #lastProbe = 0;
  #hasReportedReady = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? (() => performance.now());
  }

  attachDesktopPerformanceWindow(window: ShellWindow): void {
    const { page } = window;
    if (this.#records.has(page.id) || this.#records.size >= maxWindows) return;
    const record: WindowRecord = {
      window,
      heartbeatAt: this.#now(),
      lastReportAt: -Infinity,
      lastInteractionAt: -Infinity,
      generation: 0,
      probeGeneration: ++this.#lastProbe,
    };
    this.#records.set(page.id, record);
    window.onFocusChanged((isFocused) => {
      if (isFocused) record.heartbeatAt = this.#now();
    });
    page.onNavigated(() => {
      record.heartbeatAt = this.#now();
      record.generation += 1;
      record.probeGeneration = ++this.#lastProbe;
      record.heapUsed = undefined;
      record.heapLimit = undefined;
    });
    window.onClosed(() => this.#records.delete(page.id));
  }

  /** Returns the number with which the page's current document marks its reports, if anybody collects them. */
  getContext(pageId: number): number | undefined {
    return this.#deps.getWorker() && this.#records.get(pageId)?.probeGeneration;
  }

  /** Returns the windows whose pages may report. */
  get windows(): ShellWindow[] {
    return Array.from(this.#records.values(), ({ window }) => window);
  }

  receiveDesktopPerformanceReport(pageId: number, value: unknown): void {
    const record = this.#records.get(pageId);
    const worker = this.#deps.getWorker();
    const report = desktopPerformanceReportSchema.safeParse(value).data;
    if (!record || !worker || report?.generation !== record.probeGeneration) return;
    const now = this.#now();
    if (report.kind === 'heartbeat' && now - record.lastReportAt < shortestInterval) return;
    record.lastReportAt = now;
    record.heartbeatAt = now;
    record.heapUsed = report.heapUsed;
    record.heapLimit = report.heapLimit;
    if (report.kind === 'ready' && !this.#hasReportedReady) {
      this.#hasReportedReady = true;
      worker.post({ kind: 'ready' });
    }
    const { isVisible, isFocused } = record.window;
    const isDue = now - record.lastInteractionAt >= shortestInterval;
    if (report.kind !== 'interaction' || !isDue || !isVisible || !isFocused) return;
    record.lastInteractionAt = now;
    worker.post({ kind: 'interaction', durationMs: report.durationMs ?? 0 });
  }
}

interface MetricsTarget {
  endpoint?: string;
  tenant?: string;
}

interface MetricsDestination {
  endpoint: string;
  tenant: string;
  tokenFile?: string;
}

/** Returns where performance metrics go, or undefined if any part of it is missing or unsafe. */
export function readDestination(
  builtIn: MetricsTarget,
  override: MetricsTarget & { tokenFile?: string },
): MetricsDestination | undefined {
  const endpoint = override.endpoint ?? builtIn.endpoint;
  const tenant = override.tenant ?? builtIn.tenant;
  const { tokenFile } = override;
  if (!endpoint || !tenant || !/^[\w-]{1,64}$/.test(tenant)) return undefined;
  if (!isMetricsEndpoint(endpoint)) return undefined;
  // The token must not go to an address that its owner has not chosen.
  if (tokenFile && !(override.endpoint && path.isAbsolute(tokenFile))) return undefined;
  return { endpoint: new URL(endpoint).href, tenant, tokenFile };
}
