import { toUsageTrackingFields } from '#main/lib/observability/tracking-fields.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ExtensionPoint } from '#shared/profile/extension-point.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';

/** What a reporter learns of a turn that has ended. */
export interface TurnReport {
  /** The fields that the events of the turn have in common. */
  context: Readonly<Record<string, unknown>>;
  status: string;
  durationMs: number;
  tokens: Parameters<typeof toUsageTrackingFields>[0];
  skills: readonly string[];
  plugins: readonly string[];
  connectors: readonly string[];
  toolCallCount: number;
  artifactCount: number;
}

export interface ReporterOptions {
  track: (event: TrackingEvent) => void;
}

export interface AiTurnReporter {
  readonly id: string;
  readonly isInitialized: boolean;
  init(options: ReporterOptions): void;
  report(turn: TurnReport): void;
  /** Drops all state, so that the reporter can be initialised again. */
  reset?(): void;
  shutdown(): Promise<void>;
}

/** Sends one event for each turn through the ordinary statistics. */
export class TrackingTurnReporter implements AiTurnReporter {
  readonly id = 'tracking';
  #options: ReporterOptions | undefined;

  get isInitialized(): boolean {
    return this.#options !== undefined;
  }

  init(options: ReporterOptions): void {
    this.#options = options;
  }

  report({ context, status, durationMs, tokens, ...used }: TurnReport): void {
    this.#options?.track({
      event_type: CHAT_EVENTS.TASK_TERMINAL,
      ...context,
      status,
      duration_ms: durationMs,
      ...toUsageTrackingFields(tokens),
      skills: used.skills.join(),
      plugins: used.plugins.join(),
      connectors: used.connectors.join(),
      tool_call_count: used.toolCallCount,
      artifact_count: used.artifactCount,
    });
  }

  reset(): void {
    this.#options = undefined;
  }

  async shutdown(): Promise<void> {
    this.reset();
  }
}

interface Deps {
  choice: Pick<ExtensionPoint<AiTurnReporter>, 'resolve' | 'defaultId'>;
  log: Pick<CategoryLogger, 'info'>;
}

/** Holds the reporter that the product has chosen. */
export class AiTurnReporters {
  readonly #deps: Deps;
  #active: AiTurnReporter | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get active(): AiTurnReporter | undefined {
    return this.#active;
  }

  /** Activates the chosen reporter. Without `reset`, only the default one is replaced. */
  initAiTurnReporter(options: ReporterOptions, reset = false): void {
    if (reset && this.#active) {
      if (this.#active.reset) this.#active.reset();
      else void this.#active.shutdown().catch(() => {});
      this.#active = undefined;
    }
    const { choice, log } = this.#deps;
    const next = choice.resolve();
    const current = this.#active;
    if (current?.id === next.id && current.isInitialized) return;
    if (current && current.id !== next.id) {
      if (current.id !== choice.defaultId) return;
      void current.shutdown().catch(() => {});
    }
    this.#active = next;
    next.init(options);
    log.info('AI turn reporter initialized', { reporterId: next.id });
  }
}
