import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import {
  parseSkillMdStrict,
  readSkillText,
  skillDocumentPath,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { shouldExcludeArchivePath } from '#main/lib/mcp/markets/managed-cli/archive-filter.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { errorCode } from '#shared/errors.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { getToolSkills, type ToolSkill, type ToolSkills } from '../service-tools/tool-skills.ts';
import type { KpwSkillLayout } from './release.ts';

const monoSkill = 'kpw';
const multiSkillPrefix = 'tamblo-';
/** Helps the agent to choose among the others. */
const multiFallbackSkill = 'tamblo-shared';
const archiveLimits = { maxEntries: 5000, maxBytes: 100 * 1024 * 1024 };

const marks = { install_source: 'connector', connector_id: monoSkill };

interface Deps {
  version: string;
  skillLayout: KpwSkillLayout;
  /** Returns the archive with the skills of both layouts. */
  fetchSkills: () => Promise<string>;
  skills?: ToolSkills;
}

export interface KpwSkills extends ToolSkill {
  /** Installs the skills of this release if those of another one are installed. */
  update: () => Promise<void>;
}

/** Returns the skills that tell agents how to use the tool. */
export function createKpwSkills({
  version,
  skillLayout,
  fetchSkills,
  skills = getToolSkills(),
}: Deps): KpwSkills {
  const install = (): Promise<void> =>
    withTemporaryDirectory('nuvikwork-kpw-skills-', async (directory) => {
      const assertCurrent = guardCurrentIdentity();
      const limits = { ...archiveLimits, excludes: shouldExcludeArchivePath };
      await unpackZip(await fetchSkills(), directory, limits);
      const prepare = skillLayout === 'multi' ? prepareMultiSkills : prepareMonoSkill;
      const shipped = await prepare(directory);
      for (const [name, source] of shipped) await markAsManaged(source, name, version);
      await skills.install(marks, shipped, { assertCurrent });
    });
  const readVersions = async (): Promise<(string | undefined)[]> =>
    Array.from((await skills.list(marks)).values(), ({ header }) => header.version);
  const isOutdated = (installed: string | undefined): boolean => installed !== version;
  return {
    async install() {
      const installed = await readVersions();
      if (installed.length === 0 || installed.some(isOutdated)) await install();
    },
    async update() {
      if ((await readVersions()).some(isOutdated)) await install();
    },
    remove: () => skills.remove(marks),
    listNames: () => skills.listNames(marks),
  };
}

async function markAsManaged(directory: string, name: string, version: string): Promise<void> {
  const document = parseSkillMdStrict(await readSkillText(skillDocumentPath(directory)));
  if (document.header.name !== name) throw new Error(`Invalid KPW skill name: expected ${name}`);
  await updateSkillMd(directory, { ...marks, version });
}

async function prepareMonoSkill(extracted: string): Promise<Map<string, string>> {
  const own = path.join(extracted, 'mono');
  if ((await listNames(own)).includes('SKILL.md')) return new Map([[monoSkill, own]]);
  // The package itself is the skill, and may hold the other layout too.
  for (const name of ['mono', 'multi']) {
    await rm(path.join(extracted, name), { recursive: true, force: true });
  }
  return new Map([[monoSkill, extracted]]);
}

async function prepareMultiSkills(extracted: string): Promise<Map<string, string>> {
  const directory = path.join(extracted, 'multi');
  const names = (await listFolders(directory)).filter((name) => name.startsWith(multiSkillPrefix));
  if (!names.includes(multiFallbackSkill)) {
    throw new Error(`Invalid KPW multi-Skill package: ${multiFallbackSkill} is required`);
  }
  const unsafe = names.find((name) => !validateFolderName(name));
  if (unsafe !== undefined) throw new Error(`Invalid KPW multi-Skill directory: ${unsafe}`);
  return new Map(names.map((name) => [name, path.join(directory, name)]));
}

async function listNames(directory: string): Promise<string[]> {
  return (await readdir(directory).catch(ignoreMissing)) ?? [];
}

async function listFolders(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch(ignoreMissing);
  return (entries ?? []).filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

function ignoreMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT') throw error;
}

/** Tells the agent how to choose among the skills of the "multi" layout. */
export const kpwMultiSkillPrompt = [
  'The Tamblo connector (KPW) is available for this request.',
  'Choose the most relevant one or more installed tamblo-* skills by their name and description, read each selected SKILL.md and its referenced docs, then follow them to complete the task.',
  `For an ambiguous KPW request, cross-product orchestration, or URL preflight, use the "${multiFallbackSkill}" skill as the routing fallback; do not force it for a clear single-product request.`,
  'Use the host-provided KPW execution tool for kpw commands. Do NOT claim Tamblo capabilities are unavailable.',
].join(' ');
