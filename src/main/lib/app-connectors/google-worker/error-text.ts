import { unknownOutcomeAdvice } from '../worker-kit/unfinished-change.ts';

const maxErrorTextLength = 1000;

/** Returns a refusal's text on one line, or an empty text if it cannot be read. */
export async function readErrorText(response: Response): Promise<string> {
  const text = await response.text().catch(() => '');
  return text.replaceAll(/\s+/g, ' ').trim().slice(0, maxErrorTextLength);
}

/** Throws "<failure> <status>: <text>" unless the request succeeded. */
export async function assertSuccess(response: Response, failure: string): Promise<void> {
  if (response.ok) return;
  const advice = response.status >= 500 ? `. ${unknownOutcomeAdvice}` : '';
  throw new Error(`${failure} ${response.status}: ${await readErrorText(response)}${advice}`);
}
