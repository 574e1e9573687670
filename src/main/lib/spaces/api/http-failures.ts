const MAX_FAILURE_BYTES = 16 * 1024;

const reportedTypes = ['text/html', 'application/json', 'application/problem+json', 'text/plain'];
const requestIdHeaders = [
  'x-request-id',
  'x-dovri-request-id',
  'request-id',
  'x-ovra-request-id',
  'x-ulvo-request-id',
];

/** What the logs say about a failed response. It quotes nothing of the page but ids. */
export interface EdgeHttpFailure {
  contentType: string;
  server: 'ULVO' | 'other' | 'missing';
  /** True if the firewall in front of the service has answered. */
  edgeBlocked: boolean;
  edgePhase?: 'http_custom';
  edgeRuleId?: string;
  requestId?: string;
}

/** Returns the beginning of a failed response's text, or empty text if it cannot be read. Never throws. */
export async function readBoundedFailureText(
  response: Response,
  signal?: AbortSignal,
): Promise<{ text: string; truncated: boolean }> {
  const nothing = { text: '', truncated: false };
  if (!response.body) return nothing;
  const reader = response.body.getReader();
  const cancel = (): void => void reader.cancel().catch(() => {});
  signal?.addEventListener('abort', cancel, { once: true });
  if (signal?.aborted) cancel();
  const decoder = new TextDecoder();
  let text = '';
  let received = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (signal?.aborted) return nothing;
      if (done) return { text: text + decoder.decode(), truncated: false };
      text += decoder.decode(value.subarray(0, MAX_FAILURE_BYTES - received), { stream: true });
      received += value.length;
      if (received < MAX_FAILURE_BYTES) continue;
      cancel();
      return { text, truncated: true };
    }
  } catch {
    return nothing;
  } finally {
    signal?.removeEventListener('abort', cancel);
    reader.releaseLock();
  }
}

/** Describes a failed response for the logs. */
export function projectEdgeHttpFailure(
  { headers, status }: { headers: Headers; status: number },
  text: string,
): EdgeHttpFailure {
  const type = headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
  const server = headers.get('server')?.trim().toLowerCase();
  const page =
    type === 'text/html' ? text.replaceAll(/<[^<>]*>/g, ' ').replaceAll(/\s+/g, ' ') : '';
  const hasPhase = /\bDenied by http_custom\b/i.test(page);
  const [, ruleId] = /RuleID ?[:=]? ?(\d{1,20})(?!\d)/i.exec(page) ?? [];
  const edgeBlocked = status === 403 && server === 'ulvo' && hasPhase && ruleId !== undefined;
  const [, pageRequestId] = /RequestID ?[:=]? ?([0-9a-f-]{16,64})(?![0-9a-f-])/.exec(page) ?? [];
  const requestId =
    requestIdHeaders.map((name) => safeHttpRequestId(headers.get(name))).find(Boolean) ??
    (edgeBlocked ? pageRequestId : undefined);
  return {
    contentType: type ? (reportedTypes.find((known) => known === type) ?? 'other') : 'missing',
    server: server === 'ulvo' ? 'ULVO' : server ? 'other' : 'missing',
    edgeBlocked,
    ...(edgeBlocked && { edgePhase: 'http_custom' as const, edgeRuleId: ruleId }),
    ...(requestId && { requestId }),
  };
}

/** Returns an id that can be logged without leaking text, or undefined. */
export function safeHttpRequestId(value: unknown): string | undefined {
  return typeof value === 'string' && /^[\w.:-]{1,128}$/.test(value) ? value : undefined;
}
