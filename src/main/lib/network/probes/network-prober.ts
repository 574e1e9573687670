import { linkedAbort } from '#shared/async/abort.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import type { NetworkProbeResult, ProbedTarget, ProbeTarget } from '#shared/network-probe.ts';
import { getNetworkRuntime } from '../network-runtime.ts';
import { RingBuffer } from '../observation/ring-buffer.ts';
import { getCurrentProxySnapshot } from '../proxy/proxy-snapshot.ts';
import { type ProbeStepDeps, ProbeSteps } from './probe-steps.ts';
import {
  getProbeTargets,
  type ProbeTargetRequest,
  readDeploymentAddresses,
  type RuntimeInfo,
} from './probe-targets.ts';
import type { StepOptions } from './time-step.ts';

export interface ProbeOptions extends ProbeTargetRequest {
  reason: string;
  trigger?: string;
  /** The time limit of each step. */
  timeoutMs?: number;
  globalTimeoutMs?: number;
  targetConcurrency?: number;
  maxTargets?: number;
  /** Keeps the probe's failed requests from starting an automatic probe. */
  suppressAutoProbe?: boolean;
  signal?: AbortSignal;
}

interface NetworkProberDeps extends ProbeStepDeps {
  getRuntimeInfo: () => RuntimeInfo;
}

/** Checks step by step whether the services can be reached, and keeps the latest results for diagnostics. */
export class NetworkProber {
  readonly #steps: ProbeSteps;
  readonly #recent = new RingBuffer<NetworkProbeResult>(10);
  readonly getRuntimeInfo: () => RuntimeInfo;

  constructor(deps: NetworkProberDeps) {
    this.#steps = new ProbeSteps(deps);
    this.getRuntimeInfo = deps.getRuntimeInfo;
  }

  /** Runs a probe. A failed step is part of the result. */
  async runProbe(options: ProbeOptions): Promise<NetworkProbeResult> {
    const {
      reason,
      trigger,
      suppressAutoProbe,
      timeoutMs = 5000,
      globalTimeoutMs = 30_000,
    } = options;
    const planned = getProbeTargets(options, this.getRuntimeInfo()).slice(0, options.maxTargets);
    const startedAt = Date.now();
    const { signal, abort } = linkedAbort(options.signal);
    const timer = setTimeout(
      () => abort(new DeadlineError('The probe timed out')),
      globalTimeoutMs,
    );
    try {
      const concurrency = options.targetConcurrency ?? 2;
      const stepOptions = { timeoutMs, signal, suppressAutoProbe };
      const targets = await this.#probeAll(planned, concurrency, stepOptions);
      const plannedTargets = planned.map(({ id, kind }) => ({ id, kind }));
      const result = { reason, trigger, startedAt, targets, plannedTargets };
      this.#recent.push(result);
      return result;
    } finally {
      clearTimeout(timer);
    }
  }

  getRecentProbeResults(count?: number): NetworkProbeResult[] {
    return this.#recent.values(count);
  }

  async #probeAll(planned: ProbeTarget[], concurrency: number, options: StepOptions) {
    const results: ProbedTarget[] = [];
    // The workers share one iterator, so each target is taken once.
    const queue = planned.entries();
    const work = async (): Promise<void> => {
      for (const [index, target] of queue) {
        if (options.signal?.aborted) return;
        const { id, label, kind, domain } = target;
        const steps = await this.#steps.runAll(target, options);
        results[index] = { id, label, kind, domain, steps };
      }
    };
    await Promise.all(Array.from({ length: concurrency }, work));
    return results;
  }
}

let prober: NetworkProber | undefined;

export function getNetworkProber(): NetworkProber {
  const runtime = getNetworkRuntime();
  prober ??= new NetworkProber({
    runtime,
    getProxyUrl: () => getCurrentProxySnapshot().proxyUrl,
    getRuntimeInfo: () => ({
      ...readDeploymentAddresses(),
      fallbackDomains: runtime.getFallbackDomains(),
      isManaged: (url) => runtime.describeHost(url).isManaged,
    }),
  });
  return prober;
}
