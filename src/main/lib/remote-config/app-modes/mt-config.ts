import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';

/** The first turn in a mode waits for its document. */
const timeoutMs = 3000;
const maxBytes = 256 * 1024;

/** Returns the text of a public document that an app mode names. It sends no credentials and follows no redirect. */
export async function downloadMtConfig(
  url: string,
  fetch: (url: string, init: RequestInit) => Promise<Response>,
): Promise<string> {
  if (!isPublicHttpsUrl(url)) throw new Error('Invalid MT configuration URL');
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const headers = { Accept: 'application/json' };
    const response = await fetch(url, { headers, credentials: 'omit', redirect: 'manual', signal });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(`MT configuration request failed with status ${response.status}`);
    }
    return new TextDecoder().decode(await readBoundedBody(response, maxBytes));
  } catch (cause) {
    throw signal.aborted ? new Error('MT configuration request timed out', { cause }) : cause;
  }
}
