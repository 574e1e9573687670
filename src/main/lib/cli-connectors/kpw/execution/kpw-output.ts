import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CliRun } from '../../road/run-cli.ts';

const KPW_REDACTED_VALUE = '[REDACTED]';
/** Emulators for other processors write such lines between those of the program. */
const KPW_OUTPUT_DIAGNOSTIC_LINE = /^[^{}[\]]*meaningless rex prefix[^{}[\]]*$/i;

const envelopeTypes = [
  'api',
  'auth',
  'validation',
  'permission',
  'discovery',
  'internal',
  'wait',
] as const;

/** What the tool prints when a command has failed. */
interface FailureEnvelope {
  ok: false;
  outcome: 'failure';
  error: { exit_code: number; type: (typeof envelopeTypes)[number]; [field: string]: unknown };
}

let hasLoggedDiagnosticLines = false;

/** Parses the tool's output, and leaves out known lines around the JSON. Throws if the rest is no JSON. */
export function parseKpwJsonOutput(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    const lines = text.split(/\r?\n/);
    const isKnown = (line: string): boolean => KPW_OUTPUT_DIAGNOSTIC_LINE.test(line);
    const isContent = (line: string): boolean => line.trim() !== '' && !isKnown(line);
    const start = lines.findIndex(isContent);
    const end = lines.findLastIndex(isContent) + 1;
    const removedLines = [...lines.slice(0, start), ...lines.slice(end)].filter(isKnown).length;
    if (start === -1 || removedLines === 0) throw error;
    const value: unknown = JSON.parse(lines.slice(start, end).join('\n'));
    if (!hasLoggedDiagnosticLines) {
      hasLoggedDiagnosticLines = true;
      createCategoryLogger('CliConnectors').warn(
        'Ignored known diagnostic lines around KPW JSON output',
        { diagnosticKind: 'meaningless_rex_prefix', removedLines },
      );
    }
    return value;
  }
}

export function isUnifiedFailureEnvelope(
  value: unknown,
  exitCode: number,
): value is FailureEnvelope {
  if (exitCode <= 0 || !isRecord(value) || 'data' in value || !isRecord(value.error)) return false;
  const { type, exit_code: code } = value.error;
  const isKnownType = envelopeTypes.some((known) => known === type);
  return value.ok === false && value.outcome === 'failure' && code === exitCode && isKnownType;
}

/** Returns the kind of a command's failure, as the tool names it. */
export function readFailureType({
  exitCode,
  stdout,
  stderr,
}: CliRun): FailureEnvelope['error']['type'] | undefined {
  if (exitCode === 0) return undefined;
  for (const output of [stdout, stderr]) {
    try {
      const value = parseKpwJsonOutput(output.toString());
      if (isUnifiedFailureEnvelope(value, exitCode)) return value.error.type;
    } catch {
      // The failure is described in the other output, or as text.
    }
  }
  return undefined;
}

const secretWords =
  'access[-_]?token|refresh[-_]?token|id[-_]?token|token|client[-_]?secret|secret|password';
const quotedValue = String.raw`(["'])(?:\\.|(?!\2)[^\\])*\2`;
const redactions: [RegExp, string][] = [
  [new RegExp(String.raw`(--(?:${secretWords})(?:\s+|=))${quotedValue}`, 'gi'), '$1$2*$2'],
  [new RegExp(String.raw`(--(?:${secretWords})(?:\s+|=))[^\s"']+`, 'gi'), '$1*'],
  [new RegExp(String.raw`(\b(?:${secretWords})["']?\s*[:=]\s*)${quotedValue}`, 'gi'), '$1$2*$2'],
  [new RegExp(String.raw`(\b(?:${secretWords})["']?\s*[:=]\s*)[^\s"',;&}]+`, 'gi'), '$1*'],
  [new RegExp(String.raw`(\bbearer\s+)${quotedValue}`, 'gi'), '$1$2*$2'],
  [/(\bbearer\s+)[\w.~+/=-]+/gi, '$1*'],
];

/** Removes tokens and secrets from a text that leaves the computer, or that the agent sees. */
export function redactSensitiveText(text: string, exactSecrets: Iterable<string> = []): string {
  const redacted = redactions.reduce(
    (rest, [pattern, replacement]) =>
      rest.replace(pattern, replacement.replace('*', KPW_REDACTED_VALUE)),
    text,
  );
  return redactExactSecrets(redacted, exactSecrets);
}

/** Removes only the given secrets, so that a document about tokens stays as it is. */
export function redactExactSecrets(text: string, exactSecrets: Iterable<string>): string {
  let redacted = text;
  for (const secret of exactSecrets) {
    if (secret) redacted = redacted.replaceAll(secret, KPW_REDACTED_VALUE);
  }
  return redacted;
}

/** Each of them may read the whole rest of the text. */
const maxObjectStarts = 100;

/** Returns the first JSON object in a text, if there is one. Only the first braces are tried. */
export function findJsonObject(text: string): Record<string, unknown> | undefined {
  let start = -1;
  for (let tries = 0; tries < maxObjectStarts; tries++) {
    start = text.indexOf('{', start + 1);
    if (start === -1) return undefined;
    const end = findObjectEnd(text, start);
    const value = end === -1 ? undefined : parseJson(text.slice(start, end));
    if (isRecord(value)) return value;
  }
  return undefined;
}

function findObjectEnd(text: string, start: number): number {
  let depth = 0;
  for (const piece of text.slice(start).matchAll(/"(?:\\.|[^"\\])*"?|[{}]/g)) {
    if (piece[0] === '{') depth += 1;
    if (piece[0] === '}') depth -= 1;
    if (depth === 0) return start + piece.index + piece[0].length;
  }
  return -1;
}
