import type { Dispose } from '#shared/async/disposable.ts';

/** Receives the metrics of this installation. */
export interface MetricsCollector {
  /** Describes the installation, and nobody who uses it. */
  attributes: Readonly<Record<string, string>>;
  /** Posts a request of the protocol in its binary form. Rejects if it does not arrive. */
  send: (body: Uint8Array) => Promise<unknown>;
}

let current: MetricsCollector | undefined;

/** Returns the collector, or undefined while nobody wants metrics. */
export const findMetricsCollector = (): MetricsCollector | undefined => current;

/** Lets features send measurements, until disposed. */
export function provideMetricsCollector(collector: MetricsCollector): Dispose {
  current = collector;
  return () => {
    if (current === collector) current = undefined;
  };
}
