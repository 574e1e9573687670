export interface ReleaseVersion {
  core: [major: number, minor: number, patch: number];
  tag?: string;
  /** Is 0 if the version has no build part. */
  buildNumber: number;
}

const MAX_RELEASE_VERSION_LENGTH = 128;

const number = '(0|[1-9]\\d*)';
const form = new RegExp(
  `^${number}\\.${number}\\.${number}(?:-(?:([0-9A-Za-z][0-9A-Za-z-]*)\\.)?${number})?$`,
);

/**
 * Parses "1.4.2", "1.4.2-87" or "1.4.2-beta.87". Returns undefined for anything else, such as a tag without a
 * build number.
 */
export function parseVersion(version: string | undefined): ReleaseVersion | undefined {
  const match = version && version.length <= MAX_RELEASE_VERSION_LENGTH ? form.exec(version) : null;
  if (!match) return undefined;
  const [major, minor, patch, buildNumber] = [match[1], match[2], match[3], match[5] ?? 0].map(
    Number,
  ) as [number, number, number, number];
  if (![major, minor, patch, buildNumber].every(Number.isSafeInteger)) return undefined;
  return { core: [major, minor, patch], ...(match[4] && { tag: match[4] }), buildNumber };
}

export function isValidUpgradeVersion(value: unknown): value is string {
  return typeof value === 'string' && parseVersion(value) !== undefined;
}

/** Returns a positive number if the first version is newer. "1.4.2-87" is newer than "1.4.2". */
export function compareUpgradeVersions(first: string, second: string): number {
  const [a, b] = [first, second].map((version) => {
    const parsed = parseVersion(version);
    return parsed ? [...parsed.core, parsed.buildNumber] : [];
  }) as [number[], number[]];
  return a.map((part, index) => part - (b[index] ?? 0)).find((difference) => difference !== 0) ?? 0;
}

export function getBuildNumberFromUpgradeVersion(version: string): string {
  const parsed = version.includes('-') ? parseVersion(version) : undefined;
  return parsed ? String(parsed.buildNumber) : 'unknown';
}
