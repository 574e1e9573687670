import { cp, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { withPluginRuntimeSourceWrite } from '#main/lib/extensions/plugin-runtime/source-watchers/active-watchers.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import {
  installDirectory,
  removeInstalledDirectory,
} from '#main/lib/extensions/skills/skill-directories.ts';
import {
  parseSkillMdStrict,
  readNamedSkillMd,
  readSkillText,
  type SkillDocument,
  skillDocumentPath,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { shouldExcludeArchivePath } from '#main/lib/mcp/markets/managed-cli/archive-filter.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { ToolSkill } from '../service-tools/tool-skill.ts';
import type { KpwSkillLayout } from './release.ts';

const monoSkill = 'kpw';
const multiSkillPrefix = 'tamblo-';
/** Helps the agent to choose among the others. */
const multiFallbackSkill = 'tamblo-shared';
const archiveLimits = { maxEntries: 5000, maxBytes: 100 * 1024 * 1024 };

interface Deps {
  version: string;
  skillLayout: KpwSkillLayout;
  /** Returns the archive with the skills of both layouts. */
  fetchSkills: () => Promise<string>;
  /** Returns the directory with the current identity's skills. */
  getDirectory?: () => string;
  onChanged?: () => void;
  /** Keeps which skills the user has switched off, for the time without the tool. */
  switchedOff?: { read: () => readonly string[]; write: (names: string[]) => void };
}

export interface KpwSkills extends ToolSkill {
  /** Installs the skills of this release if those of another one are installed. */
  update: () => Promise<void>;
}

const switchedOffSetting = defineSetting({
  key: 'kpwSwitchedOffSkills',
  schema: z.array(z.string()),
  default: [],
  scope: 'identity',
});

/** Returns the skills that tell agents how to use the tool. The user's own ones of the same names stay as they are. */
export function createKpwSkills({
  version,
  skillLayout,
  fetchSkills,
  getDirectory = getPersonalSkillsDir,
  onChanged = () => getSkillService().announceChange(),
  switchedOff = {
    read: () => getSetting(switchedOffSetting),
    write: (names) => setSetting(switchedOffSetting, names),
  },
}: Deps): KpwSkills {
  /** Replaces the tool's skills with these, given as names and directories. */
  const replace = async (root: string, skills: ReadonlyMap<string, string>): Promise<void> => {
    const existing = await listFolders(root);
    const managed = await readManagedSkills(root, existing);
    await withPluginRuntimeSourceWrite(root, async () => {
      for (const [name, source] of skills) {
        const earlier = managed.get(name);
        if (existing.includes(name) && !earlier) continue;
        const isOff = earlier ? earlier.header.disabled : switchedOff.read().includes(name);
        if (isOff) await updateSkillMd(source, { disabled: true });
        await installDirectory(path.join(root, name), (target) =>
          cp(source, target, { recursive: true }),
        );
      }
      for (const name of managed.keys()) {
        if (!skills.has(name)) await removeInstalledDirectory(path.join(root, name));
      }
    });
    onChanged();
  };
  const install = (root: string): Promise<void> =>
    withTemporaryDirectory('nuvikwork-kpw-skills-', async (directory) => {
      const limits = { ...archiveLimits, excludes: shouldExcludeArchivePath };
      await unpackZip(await fetchSkills(), directory, limits);
      const prepare = skillLayout === 'multi' ? prepareMultiSkills : prepareMonoSkill;
      const skills = await prepare(directory);
      for (const [name, source] of skills) await markAsManaged(source, name, version);
      await replace(root, skills);
    });
  const changes = new KeyedMutex();
  const change = (work: (root: string) => Promise<void>): Promise<void> => {
    const root = getDirectory();
    return changes.run(root, () => work(root));
  };
  const readInstalled = async (root: string): Promise<SkillDocument[]> =>
    Array.from((await readManagedSkills(root, await listFolders(root))).values());
  const isOutdated = ({ header }: SkillDocument): boolean => header.version !== version;
  return {
    install: () =>
      change(async (root) => {
        const installed = await readInstalled(root);
        if (installed.length === 0 || installed.some(isOutdated)) await install(root);
      }),
    remove: () =>
      change(async (root) => {
        const installed = await readInstalled(root);
        if (installed.length === 0) return;
        const disabled = installed.filter(({ header }) => header.disabled);
        switchedOff.write(disabled.map(({ header }) => header.name));
        await replace(root, new Map());
      }),
    update: () =>
      change(async (root) => {
        if ((await readInstalled(root)).some(isOutdated)) await install(root);
      }),
  };
}

/** Returns the tool's skills, also those of an earlier release, by their names. */
async function readManagedSkills(
  root: string,
  names: readonly string[],
): Promise<Map<string, SkillDocument>> {
  const managed = new Map<string, SkillDocument>();
  for (const name of names) {
    const file = skillDocumentPath(path.join(root, name));
    const document = await readNamedSkillMd(file).catch(ignoreMissing);
    const { install_source: source, connector_id: connector } = document?.data ?? {};
    if (document && source === 'connector' && connector === monoSkill) managed.set(name, document);
  }
  return managed;
}

async function markAsManaged(directory: string, name: string, version: string): Promise<void> {
  const document = parseSkillMdStrict(await readSkillText(skillDocumentPath(directory)));
  if (document.header.name !== name) throw new Error(`Invalid KPW skill name: expected ${name}`);
  const marks = { install_source: 'connector', connector_id: monoSkill, version };
  await updateSkillMd(directory, marks);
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
