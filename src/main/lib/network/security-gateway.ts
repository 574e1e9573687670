import { withDeadline } from '#shared/async/deadline.ts';
import { redactSecrets } from '#main/lib/logging/log-redaction.ts';

const maxPageBytes = 64 * 1024;
const maxMessageLength = 500;
/** What the block page of the company network's gateway always says. */
const markers = ['岚盾', '您要访问的域名不在安全策略默认允许的范围内'];

/**
 * What the security gateway of a company network says when it, and not the service, answered with 403.
 * Undefined when it was the service after all, or when the page does not arrive in time.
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
    // The caller reports the plain 403 then.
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
  // Decoded as a stream, a character cut in half at the end is left out.
  const start = Buffer.concat(chunks).subarray(0, maxPageBytes);
  return new TextDecoder().decode(start, { stream: true });
}

function extractBlockMessage(page: string): string | undefined {
  if (!markers.every((marker) => page.includes(marker))) return undefined;
  const text = page.replace(/<(script|style|title)\b.*?<\/\1>/gis, ' ').replace(/<[^>]*>/g, ' ');
  const message = redactSecrets(text).replace(/[\s\p{Cc}]+/gu, ' ');
  return message.trim().slice(0, maxMessageLength) || undefined;
}
