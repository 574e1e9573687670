import { isUtf8 } from 'node:buffer';
import type { ScanResult, ScanText } from '../detector/scan-protocol.ts';
import type { SensitiveCredentialVault } from './credential-vault.ts';
import {
  createReplacer,
  listStrings,
  mapSensitiveStrings,
  pairVariants,
} from './replace-strings.ts';

type SensitiveTarget = [secret: string, format: string];

/** Returns the secrets that a scan has found, with their formats, longest first. */
export function extractSensitiveTargets(
  parts: readonly ScanText[],
  scan: ScanResult,
  formatOf: (ruleId: string) => string | undefined,
): SensitiveTarget[] {
  if (!scan.complete || scan.findings.length === 0)
    throw new Error('Sensitive protection requires a complete scan');
  const bytesById = new Map(parts.map(({ id, text }) => [id, Buffer.from(text)]));
  const targets = new Map<string, string>();
  for (const finding of scan.findings) {
    const bytes = bytesById.get(finding.partId);
    const format = formatOf(finding.ruleId);
    if (!bytes || !finding.related || !format)
      throw new Error('Sensitive protection format or ranges unavailable');
    for (const { startByte: start, endByte: end } of [finding, ...finding.related]) {
      const isValid =
        Number.isInteger(start) &&
        Number.isInteger(end) &&
        start >= 0 &&
        start < end &&
        end <= bytes.length;
      if (!isValid) throw new Error('Sensitive protection range invalid');
      const secret = bytes.subarray(start, end);
      if (!isUtf8(secret)) throw new Error('Sensitive protection range splits a character');
      targets.set(secret.toString(), format);
    }
  }
  return [...targets].toSorted(([a], [b]) => b.length - a.length);
}

/** Seals each target and replaces it in the value. Throws if any of them is still readable afterwards. */
export function protectSensitiveValue<Value>(
  value: Value,
  targets: readonly SensitiveTarget[],
  identity: string,
  scope: string,
  { vault }: { vault: SensitiveCredentialVault },
): Value {
  // Rules with different actions may have found the same secret.
  const pairs = Array.from(new Map(targets), ([secret, format]) =>
    pairVariants(secret, vault.seal(secret, identity, scope, format)),
  ).flat();
  const result = mapSensitiveStrings(value, createReplacer(pairs));
  const remaining = listStrings(result).map((text) => vault.maskIssuedTokens(text));
  if (remaining.some((text) => targets.some(([secret]) => text.includes(secret)))) {
    throw new Error('Sensitive protection could not cover all ranges');
  }
  return result;
}
