import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';

export const FIELD_BYTES = 2048;

/** Returns the text for a log, without secrets and with its middle cut out if it is long. */
export function diagnosticText(text: string): { text: string; truncated: boolean; bytes: number } {
  const bytes = Buffer.byteLength(text);
  const redacted = redactDiagnosticText(text);
  if (fits(redacted)) return { text: redacted, truncated: false, bytes };
  const all = Buffer.from(redacted);
  for (
    let kept = Math.floor(Math.min(FIELD_BYTES, all.length) / 2);
    ;
    kept = Math.floor(kept / 2)
  ) {
    let headEnd = kept;
    while (isContinuation(all[headEnd])) headEnd -= 1;
    let tailStart = all.length - kept;
    while (isContinuation(all[tailStart])) tailStart += 1;
    const short = `${all.toString('utf8', 0, headEnd)}\n[…]\n${all.toString('utf8', tailStart)}`;
    if (fits(short) || kept === 0) return { text: short, truncated: true, bytes };
  }
}

function fits(text: string): boolean {
  return Buffer.byteLength(JSON.stringify(text)) <= FIELD_BYTES;
}

function isContinuation(byte: number | undefined): boolean {
  return byte !== undefined && byte >> 6 === 0b10;
}
