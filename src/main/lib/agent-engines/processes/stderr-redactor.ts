import { stripVTControlCharacters } from 'node:util';
import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';

const MAX_STDERR_SOURCES = 64;
const maxLineLength = 500;

/**
 * Redacts the standard error of one process, line by line. Text is untrusted while it may be the inside of a
 * secret that spans lines: within a private key, or when the start of the stream was missed. Untrusted text
 * keeps only its short words.
 */
class EngineDiagnosticTextRedactor {
  #isUntrusted: boolean;

  constructor(initiallyUntrusted: boolean) {
    this.#isUntrusted = initiallyUntrusted;
  }

  redact(line: string): string {
    if (/-----BEGIN [A-Z ]*PRIVATE KEY/.test(line)) this.#isUntrusted = true;
    const plain = redactDiagnosticText(stripVTControlCharacters(line).slice(0, maxLineLength * 2));
    const text = this.#isUntrusted ? plain.replace(/\S{16,}/g, '[REDACTED]') : plain;
    if (/-----END [A-Z ]*PRIVATE KEY/.test(line)) this.#isUntrusted = false;
    return text.slice(0, maxLineLength);
  }
}

/** The entries stand in the order of their last use. */
const redactors = new Map<number, EngineDiagnosticTextRedactor>();

/** Returns the redactor of a process. Passing `initiallyUntrusted` replaces it, as for a new process. */
export function stderrRedactor(
  { pid }: { pid?: number },
  initiallyUntrusted?: boolean,
): EngineDiagnosticTextRedactor {
  if (pid === undefined || !Number.isSafeInteger(pid) || pid <= 0) {
    return new EngineDiagnosticTextRedactor(true);
  }
  const cached = initiallyUntrusted === undefined ? redactors.get(pid) : undefined;
  const redactor = cached ?? new EngineDiagnosticTextRedactor(initiallyUntrusted !== false);
  redactors.delete(pid);
  const [oldest] = redactors.keys();
  if (oldest !== undefined && redactors.size >= MAX_STDERR_SOURCES) redactors.delete(oldest);
  redactors.set(pid, redactor);
  return redactor;
}
