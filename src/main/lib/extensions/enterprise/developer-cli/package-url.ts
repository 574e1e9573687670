import type { CategoryLogger } from '#shared/logger.ts';

const architectureNames: Readonly<Record<string, readonly string[]>> = {
  arm64: ['arm64'],
  x64: ['x64', 'amd64'],
};

/** Returns the package for this processor from addresses that are separated by semicolons, or null. */
export function selectPackageUrl(
  spec: string,
  { arch = process.arch, log }: { arch?: string; log: Pick<CategoryLogger, 'warn'> },
): string | null {
  const urls = spec
    .split(';')
    .map((url) => url.trim())
    .filter(Boolean);
  const [first = null] = urls;
  if (urls.length <= 1) return first;
  const names = architectureNames[arch] ?? [];
  const match = urls.find((url) => names.some((name) => url.toLowerCase().includes(name)));
  if (match) return match;
  log.warn(`No architecture-specific URL matched for arch=${arch}, using first URL`);
  return first;
}
