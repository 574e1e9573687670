import { withDeadline } from '#shared/async/deadline.ts';
import { redactSecrets } from '#main/lib/logging/log-redaction.ts';

const maxPageBytes = 64 * 1024;
const maxMessageLength = 500;
/** Both texts appear on the block page of the corporate security gateway. */
const markers = ['岚盾', '您要访问的域名不在安全策略默认允许的范围内'];
// Both patterns run in linear time: a match may end at the end of the page, so none is retried from a later start.
const hiddenElement = /<(script|style|title)\b.*?(?:<\/\1>|$)/gis;
const tag = /<[^>]*(?:>|$)/g;

/**
 * Returns the message of the corporate security gateway if it produced this 403. Returns undefined for any other
 * response, or when the page does not arrive in time.
 */
export async function readSecurityGatewayBlockMessage(
  response: Response,
  options: { deadlineMs: number; signal?: AbortSignal },
): Promise<string | undefined> {
  const timeLeft = options.deadlineMs - Date.now();
  if (response.status !== 403 || response.bodyUsed || !response.body || timeLeft <= 0) {
    return undefined;
  }
  const reader = response.body.getReader();
  try {
    const page = await withDeadline(timeLeft, () => readStart(reader), options);
    return extractBlockMessage(page);
  } catch {
    // The caller then reports a plain 403.
    return undefined;
  } finally {
    reader.cancel().catch(() => {});
  }
}

async function readStart(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<string> {
  const chunks: Uint8Array[] = [];
  for (let size = 0; size < maxPageBytes;) {
    const { done, value } = await reader.read();
    if (done) break;
    chunks.push(value);
    size += value.length;
  }
  // Streaming mode drops a character that was cut in half at the end.
  const start = Buffer.concat(chunks).subarray(0, maxPageBytes);
  return new TextDecoder().decode(start, { stream: true });
}

function extractBlockMessage(page: string): string | undefined {
  if (!markers.every((marker) => page.includes(marker))) return undefined;
  const text = page.replace(hiddenElement, ' ').replace(tag, ' ');
  const message = redactSecrets(text).replace(/[\s\p{Cc}]+/gu, ' ');
  return message.trim().slice(0, maxMessageLength) || undefined;
}
