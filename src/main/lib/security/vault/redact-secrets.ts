import type { RuleFile } from '../detector/scan-protocol.ts';
import { builtinRuleDocument } from '../detector/builtin-rules.ts';
import { buildSensitiveRuleCandidate } from '../detector/rule-candidate.ts';
import { Scanner } from '../detector/scanner.ts';
import { surrogatePattern } from '#shared/security/sensitive-checks.ts';
import { redactProtectedSecrets } from './vault.ts';

export const redactedSecret = '[REDACTED]';
let scanner: Scanner | undefined;

/** Removes the secrets of a text that leaves this computer. */
export function redactSecrets(text: string): string {
  scanner ??= new Scanner(
    JSON.parse(buildSensitiveRuleCandidate(builtinRuleDocument, 'builtin').text) as RuleFile,
  );
  let clean = redactProtectedSecrets(text).replaceAll(surrogatePattern, redactedSecret);
  for (let isComplete = false; !isComplete;) {
    const { findings, complete } = scanner.scan([
      { id: '', text: clean, attributes: { path: '' } },
    ]);
    if (findings.length === 0) return clean;
    const bytes = Buffer.from(clean);
    let result = '';
    let position = 0;
    for (const { startByte, endByte } of findings.toSorted((a, b) => a.startByte - b.startByte)) {
      if (startByte >= position)
        result += bytes.toString('utf8', position, startByte) + redactedSecret;
      position = Math.max(position, endByte);
    }
    clean = result + bytes.toString('utf8', position);
    isComplete = complete;
  }
  return clean;
}

/** Returns whether the text holds secrets that only this computer's window may show. */
export function holdsSecrets(text: string): boolean {
  // The window shows a placeholder for a protected secret too.
  return redactSecrets(text) !== text.replaceAll(surrogatePattern, redactedSecret);
}
