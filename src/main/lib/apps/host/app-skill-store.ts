import { type Stats } from 'node:fs';
import {
  chmod,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  rmdir,
  writeFile,
} from 'node:fs/promises';
import path from 'node:path';
import { parseSkillMd, skillDocumentName } from '#main/lib/extensions/skills/skill-document.ts';
import { syncDirectory, writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { isNuvikWorkError, NuvikWorkError } from '#shared/nuvikwork-error.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import {
  type ParsedSkill,
  parseSkillMarkdown,
  skillNameSchema,
} from '../packages/skills/skill-markdown.ts';

/** Names in `skills` the package operation whose skills are there, and in a transaction the one that it commits. */
const receiptFile = '.skill-package.json';
const transactionDirectory = '.skill-package-transaction';
const preparePrefix = '.skill-package-prepare-';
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

interface PackageIdentity {
  readonly appId: string;
  readonly installationId: string;
  readonly packageOperationId: string;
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
      if (isSameReceipt(await readReceipt(skills), identity)) return;
      for (const name of await readdir(host)) {
        // A crash has left these behind.
        if (name.startsWith(preparePrefix)) await rm(path.join(host, name), { recursive: true });
      }
      const preparation = await mkdtemp(path.join(host, preparePrefix));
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
        await writeReceipt(prepared, identity);
        await writeReceipt(preparation, identity);
        await syncDirectory(preparation);
        // The transaction appears with all its parts.
        await renameWithRetry(preparation, path.join(host, transactionDirectory));
        await syncDirectory(host);
        await finishTransaction(host);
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
    if (!(await statIfThere(path.join(this.#deps.dataDirectory, appId, 'host')))) return [];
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

/** Completes a transaction from whichever step a crash has left it at. */
async function finishTransaction(host: string): Promise<void> {
  const transaction = path.join(host, transactionDirectory);
  const entries = await readdir(transaction).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  if (!entries) return;
  if (entries.length === 0) return rmdir(transaction);
  const receipt = await readReceipt(transaction);
  if (!receipt) throw new Error('Skill package transaction receipt is missing');
  const [live, prepared, previous] = [
    path.join(host, 'skills'),
    path.join(transaction, 'skills'),
    path.join(transaction, 'previous'),
  ];
  if (entries.includes('skills')) {
    if (!isSameReceipt(await readReceipt(prepared), receipt)) {
      throw new Error('Prepared Skill package receipt does not match its transaction');
    }
    const isLive = (await statIfThere(live)) !== undefined;
    if (entries.includes('previous') && isLive) {
      throw new Error('Skill package transaction has conflicting directories');
    }
    if (isLive) await renameWithRetry(live, previous);
    await renameWithRetry(prepared, live);
    await syncDirectory(host);
  } else if (!isSameReceipt(await readReceipt(live), receipt)) {
    throw new Error('Committed Skill package receipt does not match its transaction');
  }
  await rm(previous, { recursive: true, force: true });
  await rm(path.join(transaction, receiptFile));
  await rmdir(transaction);
}

async function readReceipt(directory: string): Promise<PackageIdentity | undefined> {
  const text = await readFile(path.join(directory, receiptFile), 'utf8').catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  const receipt = text === undefined ? undefined : parseJson(text);
  return isRecord(receipt) && receipt.version === 1
    ? (receipt as unknown as PackageIdentity)
    : undefined;
}

function writeReceipt(directory: string, identity: PackageIdentity): Promise<void> {
  const { appId, installationId, packageOperationId } = identity;
  const receipt = { version: 1, appId, installationId, packageOperationId };
  return writeFileAtomic(path.join(directory, receiptFile), JSON.stringify(receipt));
}

function isSameReceipt(a: PackageIdentity | undefined, b: PackageIdentity): boolean {
  return (
    a?.appId === b.appId &&
    a.installationId === b.installationId &&
    a.packageOperationId === b.packageOperationId
  );
}

/** Copies a folder of plain files. The check runs before each entry. */
export async function copyTree(
  source: string,
  destination: string,
  check: () => void,
): Promise<void> {
  await assertCopyDestination(source, destination);
  const copy = async (from: string, to: string): Promise<void> => {
    await mkdir(to, { mode: 0o700 });
    const entries = await readdir(from, { withFileTypes: true });
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      check();
      const [file, target] = [path.join(from, entry.name), path.join(to, entry.name)];
      if (entry.isSymbolicLink()) throw invalidInput('Skill resources cannot be symbolic links');
      if (entry.isDirectory()) {
        await copy(file, target);
        continue;
      }
      const { content, mode } = await readResource(file);
      await writeFile(target, content, { flag: 'wx', mode, flush: true });
      await chmod(target, mode);
    }
  };
  await copy(source, destination);
  check();
}

async function readResource(file: string): Promise<{ content: Buffer; mode: number }> {
  const before = await lstat(file);
  if (!before.isFile()) throw invalidInput('Skill resources must be regular files');
  const handle = await openExamined(file, before);
  if (!handle) throw invalidInput('Skill resource changed while reading');
  try {
    const { mode } = await handle.stat();
    return { content: await handle.readFile(), mode: mode & 0o777 };
  } finally {
    await handle.close();
  }
}

/** Throws if the copy would lie inside its own source, and so never end. */
async function assertCopyDestination(source: string, destination: string): Promise<void> {
  if (!(await lstat(source)).isDirectory()) {
    throw invalidInput('Skill source must be a plain directory');
  }
  const target = await realpath(destination).catch(async () =>
    path.join(await realpath(path.dirname(destination)), path.basename(destination)),
  );
  const root = await realpath(source);
  if (target !== root && !isPathInside(root, target)) return;
  throw invalidInput('Skill source cannot contain its copy destination');
}

async function ensureRealDirectory(directory: string): Promise<void> {
  await mkdir(directory, { mode: 0o700 }).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  if (!(await lstat(directory)).isDirectory()) throw new Error(`Not a directory: ${directory}`);
}

async function statIfThere(file: string): Promise<Stats | undefined> {
  return lstat(file).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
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

function invalidInput(message: string): NuvikWorkError {
  return new NuvikWorkError('INVALID_INPUT', message);
}

function notFound(skillId: string): NuvikWorkError {
  return new NuvikWorkError('SKILL_NOT_FOUND', `The application has no Skill "${skillId}"`);
}

function conflict(): NuvikWorkError {
  const message = 'The package of the application brings a Skill of this name';
  return new NuvikWorkError('SKILL_ALREADY_EXISTS', message);
}
