import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { fetchTambloNormally } from './requests.ts';

const requestTimeoutMs = 15_000;

/** Returns the parsed answer. Throws if it is no success; only a "poll" may answer with an error number. */
export async function postJSON(
  url: string,
  body: Readonly<Record<string, unknown>>,
  label: string,
  options: { log?: CategoryLogger; timeoutMs?: number } = {},
): Promise<unknown> {
  const { log = createCategoryLogger('Tamblo'), timeoutMs = requestTimeoutMs } = options;
  // The values can be secrets.
  log.debug(`POST ${sanitizeLogUrl(url)} [${label}]`, { fields: Object.keys(body) });
  const signal = AbortSignal.timeout(timeoutMs);
  let response: Response;
  let text: string;
  try {
    response = await fetchTambloNormally(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      signal,
    });
    text = await response.text();
  } catch (error) {
    if (signal.aborted) throw new Error(`${label} request timeout after ${timeoutMs}ms`);
    throw error;
  }
  const answer = parseJson(text);
  if (answer === undefined) {
    throw new Error(`${label} invalid JSON response (HTTP ${response.status})`);
  }
  log.debug(`${label} status=${response.status}`);
  if (!response.ok) throw new Error(`${label} failed: HTTP ${response.status}`);
  const number = isRecord(answer) ? answer.errcode : undefined;
  if (label !== 'poll' && typeof number === 'number' && number !== 0) {
    throw new Error(`${label} errcode=${number}`);
  }
  return answer;
}
