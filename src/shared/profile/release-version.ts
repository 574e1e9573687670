export interface ReleaseVersion {
  core: [major: number, minor: number, patch: number];
  tag?: string;
  /** 0 for a version that names none. */
  buildNumber: number;
}

const number = '(0|[1-9]\\d*)';
const form = new RegExp(
  `^${number}\\.${number}\\.${number}(?:-(?:([0-9A-Za-z][0-9A-Za-z-]*)\\.)?${number})?$`,
);

/** Reads "1.4.2", "1.4.2-87" and "1.4.2-beta.87"; a tag without a build number is no release. */
export function parseVersion(version: string | undefined): ReleaseVersion | undefined {
  const match = version && version.length <= 128 ? form.exec(version) : null;
  if (!match) return undefined;
  const [major, minor, patch, buildNumber] = [match[1], match[2], match[3], match[5] ?? 0].map(
    Number,
  ) as [number, number, number, number];
  if (![major, minor, patch, buildNumber].every(Number.isSafeInteger)) return undefined;
  return { core: [major, minor, patch], ...(match[4] && { tag: match[4] }), buildNumber };
}

export function getBuildNumberFromUpgradeVersion(version: string): string {
  const parsed = version.includes('-') ? parseVersion(version) : undefined;
  return parsed ? String(parsed.buildNumber) : 'unknown';
}
