export interface SdkDiagnostic {
  hostname: string;
  errorCode: string;
  /** The number of occurrences since the last report, including this one. */
  mergedCount: number;
}

const knownLine =
  /^IPv4 no_ip_code for ([A-Za-z0-9.-]+): (NonWhitelistDomain|RRNotExist|InvalidAccount|SignatureExpired|SignatureNotMatch)$/;
const mergeWindowMs = 60_000;
const maxKeys = 100;

/** Reports the known warnings in the client's log, each at most once a minute. */
export class SdkDiagnostics {
  readonly #report: (diagnostic: SdkDiagnostic) => void;
  readonly #reported = new Map<string, { at: number; suppressed: number }>();

  constructor(report: (diagnostic: SdkDiagnostic) => void) {
    this.#report = report;
  }

  readonly read = (line: string): void => {
    const [, hostname, errorCode] = knownLine.exec(line) ?? [];
    if (!hostname || !errorCode) return;
    const key = `${hostname}:${errorCode}`;
    const last = this.#reported.get(key);
    if (last && Date.now() - last.at < mergeWindowMs) {
      last.suppressed += 1;
      return;
    }
    if (!last && this.#reported.size >= maxKeys) {
      this.#reported.delete(this.#reported.keys().next().value ?? '');
    }
    this.#reported.set(key, { at: Date.now(), suppressed: 0 });
    this.#report({ hostname, errorCode, mergedCount: 1 + (last?.suppressed ?? 0) });
  };
}
