import { withDeadline } from '#shared/async/deadline.ts';
import { redactSecrets } from '#main/lib/logging/log-redaction.ts';

interface Deadline {
  /** An absolute time, in epoch milliseconds. */
  deadlineMs: number;
  signal?: AbortSignal;
}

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
  options: Deadline,
): Promise<string | undefined> {
  const { status, bodyUsed, body } = response;
  if (status !== 403 || bodyUsed || !body || body.locked) return undefined;
  const reader = body.getReader();
  const page = await runWithDeadline(options, () => readStart(reader));
  // The page is of no further use, whether or not the stream can still be cancelled.
  reader.cancel().catch(() => {});
  reader.releaseLock();
  return extractSecurityGatewayBlockMessage(page ?? '');
}

/** Returns the task's result, or undefined if it fails, is aborted or misses the deadline. */
async function runWithDeadline<Result>(
  { deadlineMs, signal }: Deadline,
  task: (signal: AbortSignal) => Promise<Result>,
): Promise<Result | undefined> {
  const timeLeft = deadlineMs - Date.now();
  if (!Number.isFinite(timeLeft) || timeLeft <= 0 || signal?.aborted) return undefined;
  return withDeadline(timeLeft, task, { signal }).catch(() => undefined);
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

function extractSecurityGatewayBlockMessage(page: string): string | undefined {
  if (!markers.every((marker) => page.includes(marker))) return undefined;
  const text = page.replace(hiddenElement, ' ').replace(tag, ' ');
  const message = redactSecrets(text).replace(/[\s\p{Cc}]+/gu, ' ');
  return message.trim().slice(0, maxMessageLength) || undefined;
}
