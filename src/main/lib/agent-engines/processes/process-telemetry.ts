import { type EngineDiagnosticSink, guardDiagnostics } from './engine-diagnostics.ts';

const TELEMETRY_OPEN_TIMEOUT_MS = 1000;

export interface ProcessTelemetryHandle {
  /** Variables for the engine process. */
  environment: Record<string, string>;
  /** An engine's configuration may not set variables with these prefixes. */
  reservedPrefixes: readonly string[];
  close(): void | Promise<void>;
}

export interface ProcessTelemetryProvider {
  openProcess(
    runtimeEpochId: string,
    options: { engineId?: string },
  ): Promise<ProcessTelemetryHandle | undefined>;
}

/** Opens the telemetry of one process. A slow or failing provider gives undefined, never an error. */
export function openProcessTelemetry(
  provider: ProcessTelemetryProvider | undefined,
  runtimeEpochId: string,
  abortSignal?: AbortSignal,
  onDiagnostic?: EngineDiagnosticSink,
  options: { engineId?: string } = {},
): Promise<ProcessTelemetryHandle | undefined> {
  if (!provider || abortSignal?.aborted) return Promise.resolve(undefined);
  return new Promise((resolve) => {
    let isSettled = false;
    const settle = (handle?: ProcessTelemetryHandle, reason?: string): void => {
      if (isSettled) return void handle?.close();
      isSettled = true;
      clearTimeout(timer);
      abortSignal?.removeEventListener('abort', onAbort);
      const detail = { level: 'warn', runtimeEpochId, reason } as const;
      if (reason) guardDiagnostics(onDiagnostic)('engine telemetry unavailable', detail);
      resolve(handle);
    };
    const onAbort = (): void => settle();
    const open = async (): Promise<void> => {
      const handle = isSettled ? undefined : await provider.openProcess(runtimeEpochId, options);
      settle(handle && closingOnce(handle));
    };
    const timer = setTimeout(() => settle(undefined, 'timeout'), TELEMETRY_OPEN_TIMEOUT_MS);
    abortSignal?.addEventListener('abort', onAbort, { once: true });
    setImmediate(() => void open().catch(() => settle(undefined, 'open-failed')));
  });
}

function closingOnce(handle: ProcessTelemetryHandle): ProcessTelemetryHandle {
  let closing: Promise<void> | undefined;
  const close = async (): Promise<void> => handle.close();
  return {
    environment: handle.environment,
    reservedPrefixes: handle.reservedPrefixes,
    close: () => (closing ??= close().catch(() => {})),
  };
}
