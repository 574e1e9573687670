import type { CategoryLogger } from '#shared/logger.ts';

/** The level is "info" unless the detail says otherwise. */
export type EngineDiagnosticDetail = { level?: 'info' | 'warn' } & Record<string, unknown>;
export type EngineDiagnosticSink = (message: string, detail: EngineDiagnosticDetail) => void;

export const ENGINE_DIAGNOSTICS = {
  stderr: 'engine stderr',
  startupOperation: 'Engine startup operation',
  launchFailed: 'Engine process launch failed',
  residentTransport: 'Engine resident transport',
  cleanup: 'Engine process cleanup',
  cleanupFailed: 'Failed to clean up an engine process',
  trail: 'Engine diagnostic trail',
  transportFailed: 'Engine transport failed',
  runFailed: 'engine run failed',
} as const;

/** The recorder logs these itself. */
const recorderMessages = new Set<string>([
  ENGINE_DIAGNOSTICS.startupOperation,
  ENGINE_DIAGNOSTICS.trail,
  ENGINE_DIAGNOSTICS.transportFailed,
  ENGINE_DIAGNOSTICS.runFailed,
]);
const startupMessages = new Set<string>([
  ENGINE_DIAGNOSTICS.launchFailed,
  ENGINE_DIAGNOSTICS.residentTransport,
]);
const maxRecords = 200;

interface EngineRuntimeDiagnostic {
  atMs: number;
  message: string;
  detail: EngineDiagnosticDetail;
}

/** Keeps the latest diagnostics of all engines, and logs those that explain a start or a failure. */
export class EngineDiagnosticRouter {
  readonly #log: CategoryLogger;
  readonly #records: EngineRuntimeDiagnostic[] = [];

  constructor(deps: { log: CategoryLogger }) {
    this.#log = deps.log;
  }

  get records(): readonly EngineRuntimeDiagnostic[] {
    return this.#records;
  }

  readonly route: EngineDiagnosticSink = (message, detail) => {
    this.#record(message, detail);
    if (message === ENGINE_DIAGNOSTICS.stderr || recorderMessages.has(message)) return;
    if (startupMessages.has(message) || detail.level === 'warn') this.#write(message, detail);
  };

  #record(message: string, detail: EngineDiagnosticDetail): void {
    if (this.#records.push({ atMs: Date.now(), message, detail }) > maxRecords)
      this.#records.shift();
    if (recorderMessages.has(message)) this.#write(message, detail);
  }

  #write(message: string, { level = 'info', ...data }: EngineDiagnosticDetail): void {
    this.#log[level](message, data);
  }
}

/** Returns a sink whose failures are ignored, so that reporting never disturbs what it reports on. */
export function guardDiagnostics(sink: EngineDiagnosticSink | undefined): EngineDiagnosticSink {
  return (message, detail) => {
    try {
      sink?.(message, detail);
    } catch {
      // There is nowhere left to report this.
    }
  };
}
