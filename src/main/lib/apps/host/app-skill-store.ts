import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { parseSkillMd, skillDocumentName } from '#main/lib/extensions/skills/skill-document.ts';
import { unlessMissing } from '#main/lib/system/unless-missing.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isNuvikWorkError, NuvikWorkError } from '#shared/nuvikwork-error.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import {
  type ParsedSkill,
  parseSkillMarkdown,
  skillNameSchema,
} from '../packages/skills/skill-markdown.ts';
import { assertCopyDestination, copyTree, invalidInput, readResource } from './copy-skill-tree.ts';
import {
  commitPreparation,
  createPreparation,
  finishTransaction,
  isCommitted,
  type PackageIdentity,
  receiptFile,
} from './skill-package-transaction.ts';

const maxDocumentBytes = 1024 * 1024;

export interface SkillSource {
  readonly skillId: string;
  readonly sourceDir: string;
  readonly resourceRoot?: string;
}

export interface ManagedSkills {
  readonly sources: readonly SkillSource[];
  /** Throws once the installation has changed. */
  readonly assertCurrent: () => void;
}

interface SkillContext {
  readonly appId: string;
  /** In epoch milliseconds. */
  readonly deadlineAt: number;
}

type SkillContent = ParsedSkill['content'];

export type ListedSkill = ParsedSkill & { readonly visibility: 'private' | 'public' };

/** A skill as an agent of the application gets it. */
export interface ResolvedSkill extends SkillContent {
  readonly id: string;
  readonly sourceDir: string;
  readonly sourceName?: string;
  readonly resourceRoot?: string;
  readonly assertCurrent?: () => void;
}

export interface PublicSkill extends SkillContent {
  readonly id: string;
  readonly sourceDir: string;
  readonly userInvocable: boolean;
}

interface StoreDeps {
  /** Holds a folder for each application of the identity. */
  readonly dataDirectory: string;
  readonly onChanged?: (appId: string) => void;
  /** Returns the skills that the package of an application brings. */
  readonly readManagedSkills: (appId: string) => Promise<ManagedSkills | undefined>;
}

/** The skills of applications: those that an application has written itself, and those that its package brings. */
export class AppSkillPackageStore {
  readonly #deps: StoreDeps;
  readonly #turns = new KeyedMutex();

  constructor(deps: StoreDeps) {
    this.#deps = deps;
  }

  retrieve(input: unknown, context: SkillContext): Promise<ListedSkill | undefined> {
    return this.#invoke(context, async ({ skills }) => {
      const skillId = readSkillId(input);
      const managed = await this.#deps.readManagedSkills(context.appId);
      const source = managed?.sources.find((known) => known.skillId === skillId);
      if (managed && source) {
        const { content } = await readSkill(source.sourceDir, skillId);
        managed.assertCurrent();
        return { skillId, content, visibility: 'private' };
      }
      if (!(await readdir(skills)).includes(skillId)) return undefined;
      return readOwnSkill(skills, skillId);
    });
  }

  delete(input: unknown, context: SkillContext): Promise<void> {
    return this.#invoke(context, async ({ skills, assertInTime }) => {
      const skillId = readSkillId(input);
      const managed = await this.#deps.readManagedSkills(context.appId);
      if (managed?.sources.some((source) => source.skillId === skillId)) {
        throw invalidInput('Application resources are managed by installation');
      }
      if (!(await readdir(skills)).includes(skillId)) throw notFound(skillId);
      assertInTime();
      await rm(path.join(skills, skillId), { recursive: true });
      this.#deps.onChanged?.(context.appId);
    });
  }

  list(context: SkillContext): Promise<{ data: ListedSkill[] }> {
    return this.#invoke(context, async ({ skills }) => {
      const managed = await this.#deps.readManagedSkills(context.appId);
      const sources = managed?.sources ?? [];
      // An update may bring a skill whose name the application has already used. Agents get the one of the package.
      const ids = (await listOwnSkills(skills)).filter((id) => !isNamedIn(sources, id));
      const data = await Promise.all(ids.map((id) => readOwnSkill(skills, id)));
      for (const { skillId, sourceDir } of sources) {
        const { content } = await readSkill(sourceDir, skillId);
        data.push({ skillId, content, visibility: 'private' });
      }
      managed?.assertCurrent();
      return { data };
    });
  }

  /** Installs a set of skills at once: after a crash, the old or the new set is there. */
  installPackage({
    sources,
    ...identity
  }: PackageIdentity & { readonly sources: readonly SkillSource[] }): Promise<void> {
    const context = withoutDeadline(identity.appId);
    return this.#invoke(context, async ({ host, skills, assertInTime }) => {
      if (await isCommitted(skills, identity)) return;
      const preparation = await createPreparation(host);
      try {
        const prepared = path.join(preparation, 'skills');
        await copyTree(skills, prepared, assertInTime);
        const managed = await this.#deps.readManagedSkills(identity.appId);
        for (const { skillId, sourceDir } of sources) {
          assertSkillId(skillId);
          if (isNamedIn(managed?.sources ?? [], skillId)) throw conflict();
          await assertCopyDestination(sourceDir, path.join(skills, skillId));
          const destination = path.join(prepared, skillId);
          await rm(destination, { recursive: true, force: true });
          await copyTree(sourceDir, destination, assertInTime);
          await readSkill(destination, skillId);
        }
        await commitPreparation(host, preparation, identity);
      } finally {
        await rm(preparation, { recursive: true, force: true });
      }
      this.#deps.onChanged?.(identity.appId);
    });
  }

  /** Returns the capabilities of an agent with its skills in place of their ids. */
  resolve<Capabilities extends { readonly skills: unknown }>(
    appId: string,
    _agentId: string,
    capabilities: Capabilities,
  ): Promise<Omit<Capabilities, 'skills'> & { readonly skills: readonly ResolvedSkill[] }> {
    return this.#invoke(withoutDeadline(appId), async ({ skills }) => {
      const ids: unknown = capabilities.skills;
      if (!Array.isArray(ids)) throw invalidInput('skills must be a list of Skill ids');
      const managed = await this.#deps.readManagedSkills(appId);
      const own = await listOwnSkills(skills);
      const resolved = await Promise.all(
        ids.map(async (id: unknown): Promise<ResolvedSkill> => {
          assertSkillId(id);
          const source = managed?.sources.find(({ skillId }) => skillId === id);
          if (managed && source) {
            const { sourceDir, resourceRoot } = source;
            const { content } = await readSkill(sourceDir, id);
            const { assertCurrent } = managed;
            const place = { sourceDir, sourceName: id, resourceRoot: resourceRoot ?? sourceDir };
            return { id, ...content, ...place, assertCurrent };
          }
          if (!own.includes(id)) throw notFound(id);
          const sourceDir = path.join(skills, id);
          return { id, ...(await readSkill(sourceDir, id)).content, sourceDir };
        }),
      );
      managed?.assertCurrent();
      return { ...capabilities, skills: resolved };
    });
  }

  /** Returns the skills that the application shares with all agents. */
  async listPublic(
    appId: string,
    filter: (id: string) => boolean = () => true,
  ): Promise<PublicSkill[]> {
    // Most applications have none, and need no folder for them.
    if (!(await unlessMissing(lstat(path.join(this.#deps.dataDirectory, appId, 'host')))))
      return [];
    return this.#invoke(withoutDeadline(appId), async ({ skills }) => {
      const found: PublicSkill[] = [];
      const { sources = [] } = (await this.#deps.readManagedSkills(appId)) ?? {};
      for (const id of (await listOwnSkills(skills)).filter(filter)) {
        if (isNamedIn(sources, id)) continue;
        const sourceDir = path.join(skills, id);
        const { content, header, isPublic } = await readSkill(sourceDir, id);
        if (!isPublic || header.disabled) continue;
        found.push({ id, ...content, sourceDir, userInvocable: header.userInvocable });
      }
      return found;
    });
  }

  /** Runs one operation at a time on the folder of an application, after an interrupted installation was finished. */
  #invoke<Result>(
    { appId, deadlineAt }: SkillContext,
    action: (place: { host: string; skills: string; assertInTime: () => void }) => Promise<Result>,
  ): Promise<Result> {
    const assertInTime = (): void => {
      if (Date.now() <= deadlineAt) return;
      throw new NuvikWorkError('DEADLINE_EXCEEDED', 'The Skill operation took too long');
    };
    return this.#turns.run(appId, async () => {
      try {
        assertInTime();
        if (!isAppId(appId)) throw invalidInput('The application id is invalid');
        const application = path.join(this.#deps.dataDirectory, appId);
        const host = path.join(application, 'host');
        const skills = path.join(host, 'skills');
        await mkdir(this.#deps.dataDirectory, { recursive: true, mode: 0o700 });
        for (const directory of [this.#deps.dataDirectory, application, host]) {
          await ensureRealDirectory(directory);
        }
        await finishTransaction(host);
        await ensureRealDirectory(skills);
        return await action({ host, skills, assertInTime });
      } catch (error) {
        if (isNuvikWorkError(error)) throw error;
        const options = { cause: error };
        throw new NuvikWorkError('STORAGE_UNAVAILABLE', 'Cannot access Skill storage', options);
      }
    });
  }
}

async function ensureRealDirectory(directory: string): Promise<void> {
  await mkdir(directory, { mode: 0o700 }).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  if (!(await lstat(directory)).isDirectory()) throw new Error(`Not a directory: ${directory}`);
}

async function listOwnSkills(skills: string): Promise<string[]> {
  const names = (await readdir(skills)).filter((name) => name !== receiptFile).toSorted();
  for (const name of names) assertSkillId(name);
  return names;
}

async function readOwnSkill(skills: string, skillId: string): Promise<ListedSkill> {
  const { content, isPublic } = await readSkill(path.join(skills, skillId), skillId);
  return { skillId, content, visibility: isPublic ? 'public' : 'private' };
}

async function readSkill(
  directory: string,
  skillId: string,
): Promise<{ content: SkillContent; header: SkillHeader; isPublic: boolean }> {
  const document = await readResource(path.join(directory, skillDocumentName));
  if (document.content.length > maxDocumentBytes) throw invalidInput('SKILL.md is too large');
  const text = document.content.toString('utf8');
  const { content } = parseSkillMarkdown(text, skillId);
  const { header, data } = parseSkillMd(text);
  return { content, header, isPublic: data.visibility === 'public' };
}

function readSkillId(input: unknown): string {
  const { skillId, ...others } = isRecord(input) ? input : {};
  if (Object.keys(others).length > 0) throw invalidInput('Expected { skillId }');
  assertSkillId(skillId);
  return skillId;
}

function assertSkillId(value: unknown): asserts value is string {
  if (!skillNameSchema.safeParse(value).success) throw invalidInput('Invalid Skill id');
}

function isNamedIn(sources: readonly SkillSource[], name: string): boolean {
  return sources.some(({ skillId }) => skillId === name);
}

const withoutDeadline = (appId: string): SkillContext => ({
  appId,
  deadlineAt: Number.MAX_SAFE_INTEGER,
});

function notFound(skillId: string): NuvikWorkError {
  return new NuvikWorkError('SKILL_NOT_FOUND', `The application has no Skill "${skillId}"`);
}

function conflict(): NuvikWorkError {
  const message = 'The package of the application brings a Skill of this name';
  return new NuvikWorkError('SKILL_ALREADY_EXISTS', message);
}
