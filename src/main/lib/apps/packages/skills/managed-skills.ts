import { lstat, mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { canonicalJsonDigest, sha256Hex } from '#main/lib/system/digest.ts';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { MANAGED_SKILLS_DIRECTORY } from '../../constants.ts';
import { skillNameSchema } from './skill-markdown.ts';

const bundlesDirectory = '.bundles';
const defaultMode = 0o644;
const sha256 = /^[\da-f]{64}$/;

/** A path below the directory of its skill, with "/" between the segments. */
const relativePathSchema = z
  .string()
  .min(1)
  .refine((file) => !path.isAbsolute(file) && !/\\|^[A-Za-z]:/.test(file))
  .refine((file) => file.split('/').every((segment) => !['', '.', '..'].includes(segment)));

const fileSchema = z.object({
  path: relativePathSchema,
  sha256: z.string().regex(sha256),
  size: z.int().nonnegative(),
  mode: z.int(),
});

/** Describes the skills that an installation has written. */
export const managedSkillsRecordSchema = z.object({
  releaseVersion: z.string(),
  skills: z.array(
    z.object({
      id: skillNameSchema,
      files: z.array(fileSchema),
      /** Names the bundle that holds the files in place of the skill's own directory. */
      bundle: z.string().regex(sha256).optional(),
      /** Where the skill lies in its bundle. */
      directory: relativePathSchema.optional(),
    }),
  ),
  bundles: z
    .array(z.object({ id: z.string().regex(sha256), files: z.array(fileSchema) }))
    .optional(),
  resources: z.json().optional(),
});

export type ManagedSkillsRecord = z.infer<typeof managedSkillsRecordSchema>;
type ManagedFile = z.infer<typeof fileSchema>;
type SkillRecord = ManagedSkillsRecord['skills'][number];

const releaseSchema = z.object({
  releaseVersion: z.string(),
  skills: z.array(
    z.object({
      id: skillNameSchema,
      files: z.array(
        z.object({
          path: relativePathSchema,
          content: z.custom<Uint8Array>((value) => value instanceof Uint8Array),
          mode: z.int().optional(),
        }),
      ),
      directory: relativePathSchema.optional(),
    }),
  ),
  resources: z.json().optional(),
});

/** The skills of a package with the contents of their files. */
export type ManagedSkillsRelease = z.infer<typeof releaseSchema>;
type ReleaseFile = ManagedSkillsRelease['skills'][number]['files'][number];

/** Writes the skills into a package that is being installed. Skills with the same bundle share one copy. */
export async function writeManagedSkills(
  packageRoot: string,
  release: ManagedSkillsRelease,
): Promise<ManagedSkillsRecord> {
  const { releaseVersion, skills, resources } = structuredClone(releaseSchema.parse(release));
  const root = path.join(packageRoot, MANAGED_SKILLS_DIRECTORY);
  await mkdir(root, { mode: 0o700 });
  const bundles = new Map<string, readonly ManagedFile[]>();
  const records: SkillRecord[] = [];
  for (const { id, files, directory } of skills) {
    const described = files.map(describeFile);
    if (directory === undefined) {
      await writeFiles(path.join(root, id), files);
      records.push({ id, files: described });
      continue;
    }
    const bundle = canonicalJsonDigest(described);
    if (!bundles.has(bundle)) {
      await writeFiles(path.join(root, bundlesDirectory, bundle), files);
      bundles.set(bundle, described);
    }
    records.push({ id, files: [], bundle, directory });
  }
  return {
    releaseVersion,
    skills: records,
    ...(bundles.size > 0 && {
      bundles: Array.from(bundles, ([id, files]) => ({ id, files: [...files] })),
    }),
    ...(resources !== undefined && { resources }),
  };
}

function describeFile({ path: file, content, mode = defaultMode }: ReleaseFile): ManagedFile {
  return { path: file, sha256: sha256Hex(content), size: content.length, mode };
}

async function writeFiles(directory: string, files: readonly ReleaseFile[]): Promise<void> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  for (const { path: file, content, mode = defaultMode } of files) {
    const target = path.join(directory, file);
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
    await writeFile(target, content, { flag: 'wx', mode });
  }
}

/** Where an installed skill lies. */
export interface ManagedSkillSource {
  readonly skillId: string;
  readonly sourceDir: string;
  /** The directory of the bundle, if the skill is part of one. */
  readonly resourceRoot?: string;
}

export function resolveManagedSkillSources(
  packageRoot: string,
  { skills }: ManagedSkillsRecord,
): ManagedSkillSource[] {
  const root = path.join(packageRoot, MANAGED_SKILLS_DIRECTORY);
  return skills.map(({ id, bundle, directory }) => {
    if (bundle === undefined) return { skillId: id, sourceDir: path.join(root, id) };
    const resourceRoot = path.join(root, bundlesDirectory, bundle);
    const sourceDir = path.join(resourceRoot, directory ?? '');
    if (!isPathInside(resourceRoot, sourceDir)) throw integrityFailure();
    return { skillId: id, sourceDir, resourceRoot };
  });
}

/** Reads the installed skills back. Throws if any file is not as it was written. */
export async function restoreManagedSkills(
  packageRoot: string,
  record: ManagedSkillsRecord,
): Promise<ManagedSkillsRelease> {
  const sources = resolveManagedSkillSources(packageRoot, record);
  const known = new Map<string, Promise<ReleaseFile[]>>();
  const skills: ManagedSkillsRelease['skills'] = [];
  for (const [index, skill] of record.skills.entries()) {
    const { sourceDir, resourceRoot = sourceDir } = sources[index]!;
    const reading = known.get(resourceRoot) ?? readFiles(resourceRoot, listFiles(record, skill));
    known.set(resourceRoot, reading);
    const { id, directory } = skill;
    skills.push({ id, files: await reading, ...(directory !== undefined && { directory }) });
  }
  const { releaseVersion, resources } = record;
  return { releaseVersion, skills, ...(resources !== undefined && { resources }) };
}

function listFiles({ bundles }: ManagedSkillsRecord, skill: SkillRecord): readonly ManagedFile[] {
  if (skill.bundle === undefined) return skill.files;
  const bundle = bundles?.find(({ id }) => id === skill.bundle);
  if (!bundle) throw integrityFailure();
  return bundle.files;
}

async function readFiles(directory: string, files: readonly ManagedFile[]): Promise<ReleaseFile[]> {
  const restored: ReleaseFile[] = [];
  for (const file of files) {
    const content = await readVerifiedFile(path.join(directory, file.path), file);
    restored.push({ path: file.path, content, mode: file.mode });
  }
  return restored;
}

/** Returns the content of a file. Throws if it is a link, or not exactly the file that was written. */
export async function readVerifiedFile(
  file: string,
  { size, sha256: digest }: Pick<ManagedFile, 'size' | 'sha256'>,
): Promise<Buffer> {
  const expected = await lstat(file).catch(() => undefined);
  if (!expected?.isFile() || expected.size !== size) throw integrityFailure();
  const handle = await openExamined(file, expected);
  if (!handle) throw integrityFailure();
  try {
    const content = (await handle.stat()).size === size ? await handle.readFile() : undefined;
    if (content?.length !== size || sha256Hex(content) !== digest) throw integrityFailure();
    return content;
  } finally {
    await handle.close();
  }
}

function integrityFailure(): Error {
  return new Error('managed-skill-integrity-failed');
}
