import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const riskRejected = 'MCP_GATEWAY_RISK_REJECTED';

/** The gateway's error codes that say nothing about the merchant or the request. */
export const safeGatewayErrorCodes: ReadonlySet<unknown> = new Set([
  riskRejected,
  'MCP_GATEWAY_ACCOUNT_AUTH_REQUIRED',
  'MCP_GATEWAY_PROVIDER_AUTH_REQUIRED',
  'MCP_GATEWAY_PROVIDER_TOKEN_INVALID',
  'MCP_GATEWAY_RATE_LIMITED',
  'MCP_GATEWAY_UPSTREAM_UNAVAILABLE',
]);

export type KibuyDiagnosticResult =
  | { outcome: 'rpc_error'; rpcErrorCode?: number; gatewayErrorCode?: string }
  | { outcome: 'risk_rejected'; gatewayErrorCode: string }
  | { outcome: 'tool_error' | 'success'; toolCount?: number };

/** Classifies an answer of the platform for the diagnostic log, without any of its content. */
export function classifyKibuyMcpDiagnosticResult(response: unknown): KibuyDiagnosticResult {
  const isEnvelope = ownField(response, 'jsonrpc') === '2.0';
  const error = isEnvelope ? ownField(response, 'error') : undefined;
  if (isRecord(error)) {
    const code = ownField(error, 'code');
    const gatewayCode = ownField(ownField(error, 'data'), 'errCode');
    return {
      outcome: 'rpc_error',
      ...(Number.isSafeInteger(code) && { rpcErrorCode: code as number }),
      ...(safeGatewayErrorCodes.has(gatewayCode) && { gatewayErrorCode: gatewayCode as string }),
    };
  }
  const result = isEnvelope ? ownField(response, 'result') : response;
  if (ownField(ownField(result, '_meta'), 'gatewayErrorCode') === riskRejected) {
    return { outcome: 'risk_rejected', gatewayErrorCode: riskRejected };
  }
  const tools = ownField(result, 'tools');
  return {
    outcome: ownField(result, 'isError') === true ? 'tool_error' : 'success',
    ...(Array.isArray(tools) && { toolCount: tools.length }),
  };
}

/** Logs the outcome of a request. The platform's own error text appears nowhere else. */
export function logKibuyMessage(message: Record<string, unknown>, log: CategoryLogger): void {
  const result = classifyKibuyMcpDiagnosticResult(message);
  if (result.outcome === 'rpc_error') {
    const error = ownField(ownField(message, 'error'), 'message');
    log.warn('Kibuy MCP request failed', { ...result, error });
  } else log.debug('Kibuy MCP request answered', { ...result });
}

/** Reads a plain data field, never one that is inherited or computed. */
function ownField(value: unknown, name: string): unknown {
  return isRecord(value) ? Object.getOwnPropertyDescriptor(value, name)?.value : undefined;
}
