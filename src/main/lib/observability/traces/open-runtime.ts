import type { CategoryLogger } from '#shared/logger.ts';
import { createDiagnosticJournal } from '../journal/journal.ts';
import { DiagnosticOtlpExporter } from '../journal/exporter.ts';
import { ObservableAgentTraceExporter } from './span-pipeline.ts';
import { OtlpAgentTraceRuntime } from './trace-runtime.ts';
import type { TraceScope } from './trace-scope.ts';
import type { TraceExporterOptions, TraceJournal } from './types.ts';

const defaultTimeoutMs = 5000;
/** What the journal may hold in memory while it cannot write to the disk. */
const memoryLimits = { maxBytes: 8 * 1024 * 1024, maxTraceBytes: 2 * 1024 * 1024 };

interface RuntimeDeps {
  fetch: TraceExporterOptions['fetch'];
  journalDirectory: string;
  /** Returns false once another scope is current. */
  isCurrent: () => boolean;
  log: CategoryLogger;
}

/** Opens the journal of a scope. */
export function openTraceJournal(
  { key, policy }: TraceScope,
  { journalDirectory, isCurrent, log }: Omit<RuntimeDeps, 'fetch'>,
): TraceJournal {
  return createDiagnosticJournal({
    scope: key,
    directory: journalDirectory,
    retry: policy.retry,
    limits: policy.journal,
    memoryFallback: {
      ...memoryLimits,
      onUnavailable: (reason) => log.warn('Traces are kept in memory only', { reason }),
    },
    isActive: isCurrent,
  });
}

export function openTraceRuntime(scope: TraceScope, deps: RuntimeDeps): OtlpAgentTraceRuntime {
  const { policy, endpoint, auth } = scope;
  const { fetch, isCurrent, log } = deps;
  const journal = policy.schemaVersion === 2 ? openTraceJournal(scope, deps) : undefined;
  const exporter = new DiagnosticOtlpExporter({
    url: endpoint.url,
    getHeaders: auth.getHeaders,
    fetch,
    timeoutMs: policy.export?.timeoutMs ?? defaultTimeoutMs,
    retry: policy.retry,
    journal,
  });
  return new OtlpAgentTraceRuntime(scope, {
    exporter: new ObservableAgentTraceExporter(exporter, endpoint, log),
    journal,
    isCurrent,
    log,
  });
}
