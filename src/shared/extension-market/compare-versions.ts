type Identifier = string | number;

/** Returns a positive number if the first version is newer. "1.10" is newer than "1.9", and a pre-release is older. */
export function compareVersions(first: string, second: string): number {
  const [a, b] = [parse(first), parse(second)];
  for (let index = 0; index < Math.max(a.numbers.length, b.numbers.length); index += 1) {
    const difference = (a.numbers[index] ?? 0) - (b.numbers[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return comparePrerelease(a.prerelease, b.prerelease);
}

/** Orders the pre-release identifiers of two versions by the rules of Semantic Versioning 2.0.0. */
export function comparePrerelease(a: readonly Identifier[], b: readonly Identifier[]): number {
  if (a.length === 0 || b.length === 0) return b.length - a.length;
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    const [one, other] = [a[index], b[index]];
    if (one === undefined || other === undefined) return one === undefined ? -1 : 1;
    if (one === other) continue;
    if (typeof one === 'number' && typeof other === 'number') return one - other;
    if (typeof one === 'number') return -1;
    if (typeof other === 'number') return 1;
    return one < other ? -1 : 1;
  }
  return 0;
}

function parse(version: string): { numbers: number[]; prerelease: Identifier[] } {
  const [core = '', ...rest] = version.trim().replace(/^v/i, '').split('+')[0]!.split('-');
  const identifiers = rest.length > 0 ? rest.join('-').split('.') : [];
  return {
    numbers: core.split('.').map((part) => Number(part) || 0),
    prerelease: identifiers.map((part) => (/^\d+$/.test(part) ? Number(part) : part)),
  };
}
