/** The version of the interface between the host and application code. */
export const NUVIKWORK_RUNTIME_VERSION = '1.0.0';

const number = String.raw`(?:0|[1-9]\d*)`;
const prereleasePart = String.raw`(?:${number}|\d*[A-Za-z-][\dA-Za-z-]*)`;
const pattern = new RegExp(
  String.raw`^(${number})\.(${number})\.(${number})(?:-(${prereleasePart}(?:\.${prereleasePart})*))?(?:\+[\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*)?$`,
);
const maxLength = 128;

/** Tests for a semantic version: major.minor.patch with optional pre-release and build parts. */
export function isAppVersion(value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxLength && pattern.test(value);
}

/** Orders two semantic versions, of runtimes as well as of applications. Numbers may have any length. */
export function compareRuntimeVersions(a: string, b: string): -1 | 0 | 1 {
  const [one, other] = [parse(a), parse(b)];
  for (const index of [0, 1, 2]) {
    const order = compareIdentifiers(one.numbers[index]!, other.numbers[index]!);
    if (order !== 0) return order;
  }
  return comparePrereleases(one.prerelease, other.prerelease);
}

function parse(version: string): { numbers: string[]; prerelease: string[] } {
  const [, major, minor, patch, prerelease] = pattern.exec(version) ?? [];
  if (!major || !minor || !patch) throw new TypeError(`Invalid runtime version: ${version}`);
  return { numbers: [major, minor, patch], prerelease: prerelease?.split('.') ?? [] };
}

function comparePrereleases(a: readonly string[], b: readonly string[]): -1 | 0 | 1 {
  if (a.length === 0 || b.length === 0) return order(b.length, a.length);
  for (const [index, identifier] of a.entries()) {
    const other = b[index];
    if (other === undefined) return 1;
    const result = compareIdentifiers(identifier, other);
    if (result !== 0) return result;
  }
  return order(a.length, b.length);
}

function compareIdentifiers(a: string, b: string): -1 | 0 | 1 {
  const [isNumber, isOtherNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
  return (isNumber && order(a.length, b.length)) || order(a, b);
}

function order<Value extends string | number>(a: Value, b: Value): -1 | 0 | 1 {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
