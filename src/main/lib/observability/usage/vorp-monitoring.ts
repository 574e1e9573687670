import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { CHANNEL } from '#main/lib/config/release.ts';
import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { RenderCrash } from '#shared/desktop-api/system-requests.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import type { UserMonitoring } from '../user-monitoring.ts';
import type { Report, ReportPipe } from './report-pipe.ts';

type Properties = Readonly<Record<string, unknown>>;

const renderErrorName = 'ReactRenderError';
const maxTextLength = 4000;

export interface VorpOptions {
  endpoint: string;
  version: string;
  /** Every report carries these. */
  properties: Properties;
  /** Changes a report before it leaves, or returns null to drop it. */
  beforeReport?: (report: Properties) => Properties | null;
}

interface ExceptionReport {
  name: string;
  message: string;
  stack: string;
  type: 'custom';
  properties: Properties;
}

interface CustomReport {
  type: 'business';
  name: string;
  value: number;
  group?: string;
  properties: Properties;
}

/** The client of the monitoring service. */
export interface VorpSdk {
  init(options: ReturnType<typeof buildVorpOptions>): Promise<void>;
  reportException(report: ExceptionReport): void;
  reportCustom(report: CustomReport): void;
}

interface Deps {
  sdk: VorpSdk;
  /** Development builds only log what they would send. */
  isReporting: boolean;
  log: CategoryLogger;
}

/** Reports crashes of pages and business events. Monitoring never disturbs the application. */
export class VorpMonitoring implements UserMonitoring {
  readonly #deps: Deps;
  #commonProperties: Properties = {};

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts the client. Whether that succeeds is only logged. */
  initVorp(options: VorpOptions): void {
    const { sdk, log } = this.#deps;
    const { endpoint, version, properties } = options;
    this.#commonProperties = properties;
    log.info('Calling vorpRum.init()', { endpoint, version, product: PRODUCT, channel: CHANNEL });
    const start = async (): Promise<void> => sdk.init(buildVorpOptions(options));
    start().then(
      () => log.info('vorpRum.init() resolved successfully'),
      (error: unknown) => {
        const stack = error instanceof Error ? error.stack : undefined;
        log.error('vorpRum.init() failed', { error: errorMessage(error), stack });
      },
    );
  }

  readonly captureRenderCrash = (crash: RenderCrash): void => {
    try {
      this.#deps.sdk.reportException(buildCrashReport(crash));
    } catch {
      // The page has failed already.
    }
  };

  readonly sendCustomBusinessEvent = (
    name: string,
    properties: Properties = {},
    { group, value = 1 }: { group?: string; value?: number } = {},
  ): void => {
    const { sdk, isReporting, log } = this.#deps;
    if (!isReporting) {
      log.debug('[dev] would sendCustom (skipped)', { name, group, value, properties });
      return;
    }
    try {
      const all = { ...this.#commonProperties, ...normalizeProperties(properties) };
      sdk.reportCustom({
        type: 'business',
        name,
        value,
        ...(group !== undefined && { group }),
        properties: all,
      });
    } catch (error) {
      log.warn('sendCustomBusinessEvent failed', { name, error: errorMessage(error) });
    }
  };
}

function buildVorpOptions({ endpoint, version, properties, beforeReport }: VorpOptions) {
  return {
    endpoint,
    env: 'prod',
    version,
    autoInject: true,
    spaMode: 'history',
    partition: 'persist:main',
    app: { id: PRODUCT, version, channel: CHANNEL },
    properties,
    beforeReport,
    collectors: {
      jsError: true,
      consoleError: true,
      crash: true,
      api: true,
      application: true,
      rpc: true,
      memory: { enable: true },
    },
    browserCollectors: {
      perf: true,
      webvitals: true,
      exception: true,
      whiteScreen: true,
      api: true,
      staticResource: true,
      click: true,
      action: true,
      longTask: false,
    },
  } as const;
}

/** The page may have put anything into the fields that its schema does not name. */
function buildCrashReport(crash: RenderCrash): ExceptionReport {
  const { stack, componentStack, extraContext, url } = crash;
  return {
    name: `${renderErrorName}@${crash.boundaryName}`,
    message: redactErrorText(crash.message),
    stack: toText(stack),
    type: 'custom',
    properties: {
      local_event_id: crash.localEventId,
      boundary: crash.boundaryName,
      window: crash.windowName,
      is_startup_crash: crash.isStartupCrash,
      dedupe_count: crash.dedupeCount,
      cap_reached: crash.capReached,
      component_stack: toText(componentStack),
      sub_chat_id: crash.subChatId,
      current_route: crash.currentRoute,
      selected_model: crash.selectedModel,
      extra_context: toText(extraContext),
      url: typeof url === 'string' && URL.canParse(url) ? sanitizeLogUrl(url) : undefined,
    },
  };
}

function toText(value: unknown): string {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
  return redactErrorText(text.slice(0, 2 * maxTextLength)).slice(0, maxTextLength);
}

/** A parser's error also quotes the text that it could not read, which may be the user's. */
function redactErrorText(text: string): string {
  return redactDiagnosticText(text.replace(/^([^"]*)".*(?= is not valid JSON)/s, '$1""'));
}

/** The service takes texts, numbers and switches. */
function normalizeProperties(properties: Properties): Properties {
  const entries = Object.entries(properties).flatMap(([key, value]) => {
    if (value === undefined || value === null) return [];
    return [[key, typeof value === 'object' ? JSON.stringify(value) : value]];
  });
  return Object.fromEntries(entries) as Properties;
}

/** Returns a client that reports to the collector, also errors that end the main process or a page's process. */
export function createCollectorVorpSdk(
  pipe: Pick<ReportPipe, 'add' | 'flush'>,
  onPageCrashed: (listener: () => void) => Dispose,
): VorpSdk & {
  dispose: () => void;
} {
  let options: Parameters<VorpSdk['init']>[0] | undefined;
  let stopListening: Dispose | undefined;
  const report = (name: string, attributes: Properties, isError: boolean): void => {
    const facts = { ...options?.properties, ...attributes };
    const allowed = options?.beforeReport ? options.beforeReport(facts) : facts;
    if (!allowed) return;
    const entry: Report = {
      stream: 'monitoring',
      name,
      timeMs: Date.now(),
      isError,
      attributes: allowed,
    };
    pipe.add(entry);
  };
  const noteError = (error: Error): void => {
    report(
      'js_error',
      { message: redactErrorText(error.message), stack: toText(error.stack) },
      true,
    );
    void pipe.flush();
  };
  return {
    async init(given) {
      options = given;
      if (given.collectors.jsError) process.on('uncaughtExceptionMonitor', noteError);
      if (given.collectors.crash) stopListening = onPageCrashed(() => report('crash', {}, true));
    },
    reportException({ name, properties, ...exception }) {
      report(name, { ...properties, ...exception }, true);
    },
    reportCustom: ({ name, properties, ...event }) =>
      report(name, { ...properties, ...event }, false),
    dispose() {
      process.off('uncaughtExceptionMonitor', noteError);
      stopListening?.();
    },
  };
}
