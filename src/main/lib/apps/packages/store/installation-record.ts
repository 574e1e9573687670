import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { AppManifest } from '#shared/apps/manifest.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import { managedSkillsRecordSchema } from '../skills/managed-skills.ts';

const uuid = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/;
const sha256 = /^[\da-f]{64}$/;

/** Names one change of the package store, and the version directory that the change has stored. */
export const operationIdSchema = z.string().regex(uuid);

const originSchema: z.ZodType<OriginVerification> = z.object({
  origin: z.enum(['official', 'unofficial']),
  reason: z.enum(['unsigned', 'unknown-key', 'revoked-key']).optional(),
  kid: z.string().optional(),
  sourceUrl: z.string().optional(),
  authority: z.string().optional(),
});

/** The manifest was checked when the package was installed. This finds records that were damaged since. */
const manifestSchema = z.custom<AppManifest>(
  (value) =>
    isPlainRecord(value) &&
    isPlainRecord(value.runtime) &&
    isPlainRecord(value.runtime.main) &&
    isPlainRecord(value.capabilities) &&
    isPlainRecord(value.ext) &&
    Array.isArray(value.permissions),
);

export const installationRecordSchema = z.object({
  appId: z.custom<string>(isAppId),
  name: z.string().min(1),
  version: z.string().min(1),
  manifest: manifestSchema,
  /** The version directory, which never changes once it is installed. */
  packageRoot: z.string().min(1),
  archiveSha256: z.string().regex(sha256),
  operationId: operationIdSchema,
  /** What the user has allowed belongs to it. It stays the same while updates come from the same source. */
  installationId: z.string().min(1),
  /** When the application was first installed. */
  installedAt: z.iso.datetime().optional(),
  originVerification: originSchema.optional(),
  /** Who has installed the application, if it was not the user from a file. */
  installationSource: z.looseObject({ provider: z.string() }).optional(),
  /** True if the user has chosen the package's file. They may debug its code then. */
  isFromFile: z.boolean().optional(),
  managedSkills: managedSkillsRecordSchema.optional(),
});

/** An installed application. */
export type InstallationRecord = z.infer<typeof installationRecordSchema>;

type SourceFields = Pick<
  InstallationRecord,
  'originVerification' | 'installationSource' | 'isFromFile'
>;

/** Returns whether the packages come from the same source. Anybody can give a file the id of another application. */
export function isSameSource(one: SourceFields, other: SourceFields): boolean {
  const [source, otherSource] = [one, other].map(
    ({ originVerification, installationSource, isFromFile = false }) => {
      const isOfficial = originVerification?.origin === 'official';
      return { isOfficial, installationSource, isFromFile: isFromFile && !isOfficial };
    },
  );
  return isDeepStrictEqual(source, otherSource);
}
