import { t } from '#main/lib/desktop/language.ts';
import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { cutText } from '#shared/cut-text.ts';
import { isRecord, parseJson } from '#shared/json.ts';

const maxMessageLength = 500;
/** An error stands at the end, and a long output would take long to search. */
const searchedLength = 64 * 1024;

/** Returns one line of a tool's output for logs and for the user, without tokens and secrets. */
export function redactToolText(text: string): string {
  const line = redactDiagnosticText(text)
    .replaceAll(/[\s\p{Cc}]+/gu, ' ')
    .trim();
  return cutText(line, maxMessageLength);
}

/** Returns the JSON object at the end of a tool's output, which other lines may precede. */
export function readLastObject(output: string): Record<string, unknown> | undefined {
  const text = output.slice(-searchedLength).trimEnd();
  if (!text.endsWith('}')) return undefined;
  for (let start = text.lastIndexOf('{'); start >= 0;) {
    const parsed = parseJson(text.slice(start));
    if (isRecord(parsed)) return parsed;
    start = start === 0 ? -1 : text.lastIndexOf('{', start - 1);
  }
  return undefined;
}

/** Returns what a tool says about its failure, as its service's JSON or as the last line. */
export function describeToolFailure(output: string): string {
  const { error } = readLastObject(output) ?? {};
  const message = isRecord(error) ? error.message : error;
  if (typeof message === 'string' && redactToolText(message)) return redactToolText(message);
  return redactToolText(output.trimEnd().split('\n').at(-1) ?? '') || t('cliTools.noAnswer');
}
