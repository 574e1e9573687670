/** Compares two versions by their numbers, so that "1.10" is newer than "1.9". A pre-release is older. */
export function compareVersions(first: string, second: string): number {
  const [a, b] = [parse(first), parse(second)];
  for (let index = 0; index < Math.max(a.numbers.length, b.numbers.length); index += 1) {
    const difference = (a.numbers[index] ?? 0) - (b.numbers[index] ?? 0);
    if (difference !== 0) return difference;
  }
  if (!a.preRelease || !b.preRelease) return Number(!a.preRelease) - Number(!b.preRelease);
  return a.preRelease.localeCompare(b.preRelease, 'en', { numeric: true });
}

function parse(version: string): { numbers: number[]; preRelease: string } {
  const [core = '', ...rest] = version.trim().replace(/^v/i, '').split('+')[0]!.split('-');
  return { numbers: core.split('.').map((part) => Number(part) || 0), preRelease: rest.join('-') };
}
