import { sha256Hex } from '#main/lib/system/digest.ts';
import {
  boundShellOutputHeadTail,
  cleanOutput,
  compressRepeatedLines,
  extractText,
  looksBinary,
  redactBasicShellSecrets,
  toStructuredView,
} from './output-text.ts';

/** Output with more characters than this is condensed. */
export const summaryThreshold = 30_000;
const condensedBudget = 16_000;

const binaryNotice =
  'Binary output omitted from the agent context; correlate the upstream raw output with raw_sha256.';

interface ShellOutput {
  stdout: unknown;
  stderr?: unknown;
  exitCode: number | null;
}

interface OutputEvidence {
  rawCharacterCount: number;
  rawByteCount: number;
  rawSha256: string;
  exitCode: number | null;
  binaryDetected: boolean;
  /** Both streams as one text. */
  text: string;
}

/**
 * Returns what the agent reads in place of long output: its beginning and its end, without repeated lines. Returns
 * undefined for output that it reads as it is.
 */
export function condenseShellOutput(output: string): string | undefined {
  if (output.length <= summaryThreshold) return undefined;
  if (looksBinary(output)) return 'The output is no text, and left out here.';
  const cleaned = cleanOutput(output);
  const text = toStructuredView(cleaned) ?? compressRepeatedLines(redactBasicShellSecrets(cleaned));
  return boundShellOutputHeadTail(text, condensedBudget);
}

/** Returns a safe replacement for long output of an engine's own shell tool, if that output needs one. */
export function projectNativeShellOutputSafety(
  output: ShellOutput & { isEnabled: boolean },
): { text: string; action: 'truncate' | 'unknown' } | undefined {
  const evidence = captureEvidence(output);
  if (!output.isEnabled || evidence.rawCharacterCount <= summaryThreshold) return undefined;
  if (evidence.binaryDetected) {
    return { text: withHeader('binary', evidence, binaryNotice), action: 'truncate' };
  }
  const cleaned = cleanOutput(evidence.text);
  const safe = toStructuredView(cleaned) ?? redactBasicShellSecrets(cleaned);
  if (safe === evidence.text) return undefined;
  return { text: withHeader('fallback', evidence, safe), action: 'unknown' };
}

function withHeader(
  kind: 'fallback' | 'binary',
  { rawByteCount, rawSha256 }: OutputEvidence,
  text: string,
): string {
  return `[shell output: ${kind}, raw_bytes=${rawByteCount}, raw_sha256=${rawSha256}]\n\n${text}`;
}

function captureEvidence({ stdout, stderr, exitCode }: ShellOutput): OutputEvidence {
  const streams = [stdout, stderr].map(extractText).filter(({ text }) => text !== '');
  const bytes = Buffer.concat(streams.map((stream) => stream.bytes));
  return {
    rawCharacterCount: streams.reduce((sum, { text }) => sum + text.length, 0),
    rawByteCount: bytes.length,
    rawSha256: sha256Hex(bytes),
    exitCode,
    binaryDetected: streams.some(({ text, binaryHint }) => binaryHint || looksBinary(text)),
    text: streams.map(({ text }) => text).join('\n'),
  };
}
