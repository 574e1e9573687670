import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';
import { type SkillHeader, validateFolderName } from '#shared/skills/skill-records.ts';

const formatVersion = 1;

const metadataSchema = z.looseObject({
  name: z.string().min(1),
  description: z.string(),
  disabled: z.boolean(),
  userInvocable: z.boolean(),
});

const recordSchema = z
  .object({
    source: z.enum(['skills', 'profile-skills']),
    folderName: z.string().refine(validateFolderName),
    /** The document's change time and size. It is null if the skill has no valid document. */
    stamp: z.tuple([z.string().regex(/^\d+$/), z.string().regex(/^\d+$/)]).nullable(),
    metadata: metadataSchema.nullable(),
    contentDigest: z
      .string()
      .regex(/^[0-9a-f]{64}$/)
      .nullable(),
  })
  .refine(
    ({ stamp, metadata, contentDigest }) =>
      (stamp === null) === (metadata === null) && (stamp === null) === (contentDigest === null),
  );

const envelopeSchema = z.object({
  payload: z.looseObject({
    format: z.literal(formatVersion),
    appVersion: z.string(),
    sources: z.array(z.unknown()),
    records: z
      .array(recordSchema)
      .refine((records) => new Set(records.map((one) => one.folderName)).size === records.length),
  }),
  digest: z.string(),
});

export type BuiltinSkillRecord = Omit<z.infer<typeof recordSchema>, 'metadata'> & {
  metadata: SkillHeader | null;
};

/** Returns whether the value is an undamaged snapshot. */
export function validEnvelope(value: unknown): value is z.infer<typeof envelopeSchema> {
  const envelope = envelopeSchema.safeParse(value).data;
  return envelope !== undefined && envelope.digest === canonicalJsonDigest(envelope.payload);
}

/** Returns the stored records by folder, or none if the snapshot is damaged or of another version. */
export async function loadBuiltinSkillSnapshot(
  file: string,
  appVersion: string,
): Promise<Map<string, BuiltinSkillRecord>> {
  const value = parseJson(await readFile(file, 'utf8').catch(() => ''));
  if (!validEnvelope(value) || value.payload.appVersion !== appVersion) return new Map();
  const records = value.payload.records as BuiltinSkillRecord[];
  return new Map(records.map((record) => [record.folderName, record]));
}

export async function saveBuiltinSkillSnapshot(
  file: string,
  snapshot: { appVersion: string; sources: string[]; records: BuiltinSkillRecord[] },
): Promise<void> {
  // Undefined fields would count in the digest but are lost in the file.
  const payload: unknown = JSON.parse(JSON.stringify({ format: formatVersion, ...snapshot }));
  await mkdir(path.dirname(file), { recursive: true });
  await writeFileAtomic(file, JSON.stringify({ payload, digest: canonicalJsonDigest(payload) }));
}
