import { isRecord } from '../json.ts';

/** The data type with which the document of a view reports what goes wrong in it. */
export const MCP_APP_DIAGNOSTIC_CHANNEL = '__mcpAppDiagnostic';
/** Names the load of a document in the logs of the main process and of the page. */
export const MCP_APP_TRACE_QUERY_PARAM = 'trace';

const errorKinds = ['timeout', 'access-or-lifecycle', 'other', 'unreadable'] as const;
const probeEvents = ['document-ready', 'script-error', 'rejection', 'blocked'] as const;

interface DiagnosticError {
  readonly errorKind: (typeof errorKinds)[number];
  readonly errorCode?: number;
}

/**
 * Returns what may be logged of a failure. Its message could hold what the user has written. Runs in documents too, so it
 * must not use anything from outside.
 */
export function summarizeMcpAppDiagnosticError(error: unknown): DiagnosticError {
  try {
    const { message, code } = Object(error) as { message?: unknown; code?: unknown };
    const text = [message, error].find((value) => typeof value === 'string') ?? '';
    const named = /(?:^|[^\d-])-32001(?!\d)/.test(String(text)) ? -32001 : undefined;
    const errorCode = Number.isSafeInteger(code) ? (code as number) : named;
    const isTimeout = errorCode === -32001 || /timeout|timed?\s*out/i.test(String(text));
    const isRefused = /DENIED|UNAUTHORIZED|FORBIDDEN|MOUNT_UNAVAILABLE|BINDING_MISMATCH/.test(
      String(text),
    );
    const otherKind = isRefused ? 'access-or-lifecycle' : 'other';
    return {
      errorKind: isTimeout ? 'timeout' : otherKind,
      ...(errorCode !== undefined && { errorCode }),
    };
  } catch {
    return { errorKind: 'unreadable' };
  }
}

/**
 * Returns details for the log without what a connector, its view or the user has written. Errors become summaries, and
 * addresses lose everything after the host.
 */
export function redactMcpAppLogDetails(details: unknown): unknown {
  if (details instanceof Error) return summarizeMcpAppDiagnosticError(details);
  if (!isRecord(details)) return details;
  const redacted: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(details)) {
    const isAddress = typeof value === 'string' && /ur[il]$/i.test(key);
    redacted[key] = isAddress ? shortenAddress(value) : value;
    if (key === 'error') redacted[key] = summarizeMcpAppDiagnosticError(value);
    const traceId = isAddress && key === 'appUrl' && readTraceId(value);
    if (traceId) redacted.traceId = traceId;
  }
  return redacted;
}

function shortenAddress(address: string): string {
  if (!URL.canParse(address)) return '[redacted]';
  const { protocol, host } = new URL(address);
  return host ? `${protocol}//${host}` : protocol;
}

function readTraceId(address: string): string | null {
  if (!URL.canParse(address)) return null;
  return new URL(address).searchParams.get(MCP_APP_TRACE_QUERY_PARAM);
}

/** Reports the failures of the document in which it runs. It must not use anything from outside. */
export function runMcpAppDiagnosticProbe(
  target: Window,
  facts: { readonly type: string; readonly traceId: string },
  summarize: typeof summarizeMcpAppDiagnosticError,
): void {
  const report = (event: string, details: object = {}): void =>
    target.parent.postMessage({ ...facts, event, ...details }, '*');
  target.addEventListener('DOMContentLoaded', () => report('document-ready'));
  target.addEventListener('error', ({ error, message }) =>
    report('script-error', summarize(error ?? message)),
  );
  target.addEventListener('unhandledrejection', ({ reason }) =>
    report('rejection', summarize(reason)),
  );
  target.document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) =>
    report('blocked', { directive: effectiveDirective }),
  );
}

/** Returns what may be logged of a report. The document can send anything. */
export function readMcpAppDiagnostic(data: unknown): Readonly<Record<string, unknown>> | undefined {
  if (!isRecord(data) || data.type !== MCP_APP_DIAGNOSTIC_CHANNEL) return undefined;
  const event = probeEvents.find((known) => known === data.event);
  if (!event) return undefined;
  const { errorCode, directive } = data;
  const errorKind = errorKinds.find((known) => known === data.errorKind);
  return {
    event,
    ...(errorKind && { errorKind }),
    ...(Number.isSafeInteger(errorCode) && { errorCode }),
    ...(typeof directive === 'string' && /^[a-z-]{1,40}$/.test(directive) && { directive }),
  };
}
