import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import * as z from 'zod';
import {
  parseSkillMd,
  skillDocumentName,
  skillDocumentPath,
} from '#main/lib/extensions/skills/skill-document.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { NuvikWorkError } from '#shared/nuvikwork-error.ts';
import { parseSkillMarkdown } from '../packages/skills/skill-markdown.ts';
import type { AppSkillPackageStore } from './app-skill-store.ts';
import type { InstalledApp } from './installed-app.ts';
import type { AppCapability } from './runtime-source.ts';

const maxSkills = 100;
const maxFiles = 50;
const maxTextLength = 1024 ** 2;

const fileName = z
  .string()
  .regex(/^[\w-][\w.-]*(\/[\w-][\w.-]*)*$/)
  .max(256);

/** A skill as text files by their names, one of which is the document. */
const saveSchema = z.strictObject({
  files: z
    .record(fileName, z.string())
    .refine(
      (files) => Object.keys(files).length <= maxFiles,
      `At most ${maxFiles} files are possible`,
    )
    .refine(
      (files) => Object.values(files).reduce((sum, { length }) => sum + length, 0) <= maxTextLength,
      'The skill is too long',
    )
    .refine((files) => files[skillDocumentName] !== undefined, 'SKILL.md is missing'),
});

/** The user reads all that they agree to. */
const maxSharedLength = 8000;

interface Deps {
  readonly store: Pick<
    AppSkillPackageStore,
    'list' | 'retrieve' | 'delete' | 'installPackage' | 'listPublic'
  >;
  /** Asks the user whether their own agent may have a skill of the application. */
  readonly confirmSharing: (app: InstalledApp, document: string) => Promise<boolean>;
  /** Tests whether exactly this version of the application is installed. */
  readonly isCurrent: (app: InstalledApp) => boolean;
}

/** Serves the skills that an application writes for its own agents and, if the user agrees, for the user's. */
export function createSkillCapability({ store, confirmSharing, isCurrent }: Deps): AppCapability {
  /** Throws unless the user agrees to exactly this skill, or has done so before. */
  async function assertMayShare(
    app: InstalledApp,
    skillId: string,
    files: Readonly<Record<string, string>>,
  ): Promise<void> {
    const document = files[skillDocumentName]!;
    if (Object.keys(files).length > 1 || document.length > maxSharedLength) {
      const message = `A public skill consists of SKILL.md, with at most ${maxSharedLength} characters`;
      throw new NuvikWorkError('INVALID_INPUT', message);
    }
    const [known] = await store.listPublic(app.appId, (id) => id === skillId);
    if (known && (await readFile(skillDocumentPath(known.sourceDir), 'utf8')) === document) return;
    if (!(await confirmSharing(app, document))) {
      throw new AgentCapabilityError('PERMISSION_DENIED', 'The user has not agreed');
    }
    if (isCurrent(app)) return;
    throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
  }

  return async (app, operation, payload, { deadlineAt }) => {
    const { appId, installationId } = app;
    const context = { appId, deadlineAt };
    switch (operation) {
      case 'list':
        return (await store.list(context)).data;
      case 'get':
        return (await store.retrieve(payload, context)) ?? null;
      case 'delete':
        return store.delete(payload, context);
      case 'save': {
        const { data, error } = saveSchema.safeParse(payload);
        if (error) throw new NuvikWorkError('INVALID_INPUT', z.prettifyError(error));
        const { files } = data;
        const { skillId } = parseSkillMarkdown(files[skillDocumentName]!);
        const known = (await store.list(context)).data;
        if (known.length >= maxSkills && !known.some((skill) => skill.skillId === skillId)) {
          throw new NuvikWorkError('INVALID_INPUT', `At most ${maxSkills} are possible`);
        }
        const { data: header } = parseSkillMd(files[skillDocumentName]!);
        if (header.visibility === 'public') await assertMayShare(app, skillId, files);
        await withFiles(files, (sourceDir) =>
          store.installPackage({
            appId,
            installationId,
            // Each call counts, also one that saves an earlier text again.
            packageOperationId: randomUUID(),
            sources: [{ skillId, sourceDir }],
          }),
        );
        return { skillId };
      }
      default: {
        const message = `Unknown request: skills.${operation}`;
        throw new AgentCapabilityError('OPERATION_NOT_SUPPORTED', message);
      }
    }
  };
}

async function withFiles(
  files: Readonly<Record<string, string>>,
  use: (directory: string) => Promise<void>,
): Promise<void> {
  const directory = await mkdtemp(path.join(tmpdir(), 'app-skill-'));
  try {
    for (const [name, text] of Object.entries(files)) {
      const file = path.join(directory, name);
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, text, { flag: 'wx', mode: 0o600 });
    }
    await use(directory);
  } finally {
    await rm(directory, { recursive: true, force: true });
  }
}
