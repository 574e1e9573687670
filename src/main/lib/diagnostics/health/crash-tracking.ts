import { redactDiagnosticJson } from '../redaction.ts';

type CrashTrackingConfig = Readonly<Record<string, unknown>>;

let config: CrashTrackingConfig | null = null;

/** Sets what the analytics service adds to crash reports to find them again. Null adds nothing. */
export function setCrashTrackingConfig(next: CrashTrackingConfig | null): void {
  config = next;
}

/** Returns the settings that a crash report carries, without secrets. */
export function readCrashTrackingFacts(): Record<string, string | number> {
  const facts = Object.entries(redactDiagnosticJson(config ?? {}) as CrashTrackingConfig);
  const isFact = (entry: [string, unknown]): entry is [string, string | number] =>
    ['string', 'number'].includes(typeof entry[1]);
  return Object.fromEntries(facts.filter(isFact));
}
