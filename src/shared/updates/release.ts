import * as z from 'zod';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';

// An update source is a folder or a website with one directory for each release line and platform. It contains
// `release.json`, a signed document that names the newest release, and the packages that the document lists.

const upgradeVersion = z.string().refine(isValidUpgradeVersion, 'must be a version such as 1.4.2');
const digest = z.string().regex(/^[\da-f]{128}$/);
const byteCount = z.number().int().nonnegative();

/** A text with a signature over its bytes. Verify the signature before you parse the text. */
export const signedDocumentSchema = z.object({
  payload: z.string(),
  /** An Ed25519 signature in Base64. */
  signature: z.string(),
});

/** Identifies what a release is for. An installation takes only those with its own values. */
const target = {
  version: upgradeVersion,
  releaseLine: z.string().min(1),
  platform: z.string().min(1),
  arch: z.string().min(1),
};

const releasePackageSchema = z.object({
  /** An installer is a program or package of the system, for copies that only administrators can change. */
  kind: z.enum(['full', 'delta', 'installer']),
  /** The name of the file beside the release document. */
  file: z.string().regex(/^[\w.-]+$/),
  size: byteCount,
  sha512: digest,
  /** The only version that a delta applies to. */
  fromVersion: upgradeVersion.optional(),
});

/** Describes the newest release of an update source. */
export const releaseSchema = z.object({
  ...target,
  publishedAt: z.iso.datetime(),
  /** What is new, as Markdown, for each language. */
  notes: z.record(z.string(), z.string()).optional(),
  isMandatory: z.boolean().optional(),
  /** For how many days "Later" silences the offer, 1 by default. */
  silenceDays: z.number().int().nonnegative().optional(),
  /** True if installations with a newer version shall return to this one. */
  isRollback: z.boolean().optional(),
  packages: z.array(releasePackageSchema).min(1),
});
export type Release = z.infer<typeof releaseSchema>;

const versionFileSchema = z.object({
  /** Relative to the version directory, with slashes. */
  path: z
    .string()
    .refine(
      (path) =>
        !/[\\:\0]/.test(path) &&
        path.split('/').every((name) => name && name !== '.' && name !== '..'),
      'must stay inside the version directory',
    ),
  size: byteCount,
  /** In Base64. There are thousands of files, so a longer digest would make up most of a small update. */
  sha256: z.string().length(44),
  isExecutable: z.boolean().optional(),
});
export type VersionFile = z.infer<typeof versionFileSchema>;

/**
 * Lists the files of one version. It is signed, starts each package, and stays in the version directory as the record
 * that the installation completed.
 */
export const versionManifestSchema = z.object({ ...target, files: z.array(versionFileSchema) });
export type VersionManifest = z.infer<typeof versionManifestSchema>;

/** Returns the directory of an update source that contains the releases for one kind of installation. */
export function releaseDirectory(
  releaseLine: string,
  platform: string = process.platform,
  arch: string = process.arch,
): string {
  return `${releaseLine}/${platform}-${arch}`;
}

export const RELEASE_DOCUMENT_NAME = 'release.json';
