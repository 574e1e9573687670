import { isRecord, parseJson } from '#shared/json.ts';

/** The methods to which a gateway connector's credentials and permissions can be limited. */
export const gatewayMethods: ReadonlySet<unknown> = new Set([
  'initialize',
  'tools/list',
  'tools/call',
  'resources/list',
  'resources/read',
  'prompts/list',
  'prompts/get',
]);

/**
 * Returns the gateway methods in a request body. With `mayFollowInitialize`, the notification that ends the
 * handshake counts as "initialize".
 */
export function extractJsonRpcMethods(
  body: unknown,
  mayFollowInitialize = false,
): ReadonlySet<string> | 'unknown' {
  const parsed = typeof body === 'string' ? parseJson(body) : undefined;
  if (mayFollowInitialize && isRecord(parsed)) {
    const { jsonrpc, method } = parsed;
    const isNotice = jsonrpc === '2.0' && !('id' in parsed);
    if (isNotice && method === 'notifications/initialized') return new Set(['initialize']);
  }
  const methods = messagesOf(parsed)
    .map(({ method }) => method)
    .filter((method): method is string => gatewayMethods.has(method));
  return methods.length === 0 ? 'unknown' : new Set(methods);
}

/** Returns the single message, or the messages of a batch. */
function messagesOf(parsed: unknown): Record<string, unknown>[] {
  return [parsed].flat().filter(isRecord);
}
