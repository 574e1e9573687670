import {
  MCP_APP_DIAGNOSTIC_CHANNEL,
  MCP_APP_TRACE_QUERY_PARAM,
  runMcpAppDiagnosticProbe,
  summarizeMcpAppDiagnosticError,
} from '#shared/embedded-apps/mcp-app-diagnostics.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { injectHtmlBootstrapScript } from './document-scripts.ts';

const traceIdPattern = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

/** Returns the document with a script that reports to the embedding page what goes wrong in it. */
export function injectMcpAppDiagnosticScript(html: string, traceId: string): string {
  if (!traceIdPattern.test(traceId)) throw new Error('Invalid MCP App diagnostic ID');
  const facts = JSON.stringify({ type: MCP_APP_DIAGNOSTIC_CHANNEL, traceId });
  const script = `try {
  (${String(runMcpAppDiagnosticProbe)})(window, ${facts}, ${String(summarizeMcpAppDiagnosticError)});
} catch {}`;
  return injectHtmlBootstrapScript(html, 'data-nuvikwork-mcp-app-diagnostic', script);
}

/** Logs how the document of a view loads, if its address names a trace. */
export function observeMcpAppResource(address: URL, log: Pick<CategoryLogger, 'info'>) {
  const traceId = address.searchParams.get(MCP_APP_TRACE_QUERY_PARAM) ?? '';
  const isTraced = traceIdPattern.test(traceId);
  const startedAt = performance.now();
  const record = (event: string, details: object = {}): void => {
    if (!isTraced) return;
    const elapsedMs = Math.round(performance.now() - startedAt);
    log.info('MCP App resource diagnostic', { traceId, event, elapsedMs, ...details });
  };
  record('request-received');
  return {
    finish: (status: number): void => record('http-finished', { status }),
    fail: (error: unknown): void => record('stage-failed', summarizeMcpAppDiagnosticError(error)),
    /** Notes that the document was read, and adds the script that reports its failures. */
    prepare(html: string): string {
      record('html-ready', { htmlBytes: Buffer.byteLength(html) });
      return isTraced ? injectMcpAppDiagnosticScript(html, traceId) : html;
    },
  };
}
