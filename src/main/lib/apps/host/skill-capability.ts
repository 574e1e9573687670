import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { NuvikWorkError } from '#shared/nuvikwork-error.ts';
import { parseSkillMarkdown } from '../packages/skills/skill-markdown.ts';
import type { AppSkillPackageStore } from './app-skill-store.ts';
import type { AppCapability } from './runtime-source.ts';

const maxSkills = 100;
const maxFiles = 50;
const maxTextLength = 1024 ** 2;

const fileName = z
  .string()
  .regex(/^[\w-][\w.-]*(\/[\w-][\w.-]*)*$/)
  .max(256);
const skillDocumentName = 'SKILL.md';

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

type Store = Pick<AppSkillPackageStore, 'list' | 'retrieve' | 'delete' | 'installPackage'>;

/** Serves the skills that an application writes for its own agents. */
export function createSkillCapability(store: Store): AppCapability {
  return async ({ appId, installationId }, operation, payload, { deadlineAt }) => {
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
