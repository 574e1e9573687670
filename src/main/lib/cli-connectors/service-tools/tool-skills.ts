import { cp } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { withPluginRuntimeSourceWrite } from '#main/lib/extensions/plugin-runtime/source-watchers/active-watchers.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import {
  connectorInstallSource,
  writeConnectorMetadata,
} from '#main/lib/extensions/skill-market/connector-skills/bundled-skill.ts';
import { checkNames } from '#main/lib/extensions/skill-market/install/commit-directory.ts';
import { getBuiltinSkillsSourceDirs } from '#main/lib/extensions/skills/builtin-sources.ts';
import { digestSkillDirectory } from '#main/lib/extensions/skills/defaults/tree-digest.ts';
import {
  installDirectory,
  listSkillFolderNames,
  removeInstalledDirectory,
  skillFolderPath,
} from '#main/lib/extensions/skills/skill-directories.ts';
import {
  readNamedSkillMd,
  type SkillDocument,
  skillDocumentPath,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { type CliBundle, resolveInBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';

/** The keys in a skill's document by which the skills of one tool are recognised. */
export type SkillMarks = Readonly<Record<string, string>>;

/** The skills of one tool. */
export interface ToolSkill {
  install: () => Promise<void>;
  /** Replaces those of an earlier release, if that takes less than to install them. */
  update?: () => Promise<void>;
  remove: () => Promise<void>;
  /** Returns the names of those that the user has not switched off. */
  listNames: () => Promise<string[]>;
}

interface InstallOptions {
  /** Is put before the name of a skill if that name is taken. Without a prefix, such a skill is left out. */
  prefix?: string;
  /** Throws once the caller's identity has changed. */
  assertCurrent?: () => void;
  /** Writes the marks into a copy of the skill that does not have them yet. */
  mark?: (directory: string, name: string) => Promise<void>;
}

/** Records in a skill's document what the tool has brought, so that a changed skill is recognised. */
const digestKey = 'connector_skill_digest';

interface Deps {
  /** Returns the folder with the current identity's own skills. */
  getRoot: () => string;
  /** Returns the folders of the skills that ship with the application, whose names are taken. */
  getShippedRoots?: () => readonly string[];
  /** Runs a change of the folder while no engine reads it. */
  withRootWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
  /** Called after each change. */
  announceChange: () => void;
  /** Keeps the names of the skills that the user has switched off, for the time without their tool. */
  switchedOff: { read: () => readonly string[]; write: (names: string[]) => void };
}

/**
 * The skills that tell agents how to use command-line tools. Only the identity that uses a tool has them. A skill of the
 * same name that did not come with the tool stays as it is.
 */
export class ToolSkills {
  readonly #deps: Deps;
  readonly #changes = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the installed skills of a tool, by their folder names. */
  async list(marks: SkillMarks): Promise<Map<string, SkillDocument>> {
    const root = this.#deps.getRoot();
    const found = new Map<string, SkillDocument>();
    for (const name of await listSkillFolderNames(root)) {
      const document = await readSkill(skillFolderPath(root, name));
      const isOwn = Object.entries(marks).every(([key, value]) => document?.data[key] === value);
      if (document && isOwn) found.set(name, document);
    }
    return found;
  }

  /** Returns the names by which agents load the skills of a tool. */
  async listNames(marks: SkillMarks): Promise<string[]> {
    const documents = Array.from((await this.list(marks)).values());
    return documents.filter(({ header }) => !header.disabled).map(({ header }) => header.name);
  }

  /** Installs these skills, given as folder names and sources, and removes the tool's others. */
  async install(
    marks: SkillMarks,
    skills: ReadonlyMap<string, string>,
    { assertCurrent = () => {}, mark, prefix }: InstallOptions = {},
  ): Promise<void> {
    const { getRoot, getShippedRoots = () => [], switchedOff } = this.#deps;
    const root = getRoot();
    const roots = [root, ...getShippedRoots()];
    await this.#changes.run(root, async () => {
      const installed = await this.list(marks);
      const obsolete = new Set(installed.keys());
      const writes: (() => Promise<void>)[] = [];
      for (const [ownName, source] of skills) {
        const names = prefix ? [ownName, `${prefix}-${ownName}`] : [ownName];
        const name = names.find((one) => installed.has(one)) ?? (await findFreeName(roots, names));
        if (name === undefined) continue;
        obsolete.delete(name);
        const earlier = installed.get(name);
        const digest = await digestSkillDirectory(source);
        // Many makers leave the version as it is when they change a skill.
        if (digest !== undefined && earlier?.data[digestKey] === digest) continue;
        const isOff = earlier ? earlier.header.disabled : switchedOff.read().includes(name);
        writes.push(() =>
          installDirectory(skillFolderPath(root, name), async (staged) => {
            await cp(source, staged, { recursive: true });
            await mark?.(staged, name);
            // By another name, agents could take it for a skill that they know.
            await updateSkillMd(staged, {
              name,
              [digestKey]: digest,
              disabled: isOff || undefined,
            });
          }),
        );
      }
      assertCurrent();
      const removals = Array.from(obsolete, (name) => () => remove(root, name));
      await this.#write(root, [...writes, ...removals]);
    });
  }

  async remove(marks: SkillMarks): Promise<void> {
    const { getRoot, switchedOff } = this.#deps;
    const root = getRoot();
    await this.#changes.run(root, async () => {
      const installed = await this.list(marks);
      if (installed.size === 0) return;
      const disabled = [...installed].filter(([, { header }]) => header.disabled);
      const others = switchedOff.read().filter((name) => !installed.has(name));
      switchedOff.write([...others, ...disabled.map(([name]) => name)]);
      await this.#write(
        root,
        [...installed.keys()].map((name) => () => remove(root, name)),
      );
    });
  }

  /** Installs the skills of a connector's tool, or of one that the user has added. */
  async installBundle(
    serverId: string,
    { root, manifest }: CliBundle,
    assertCurrent: () => void,
  ): Promise<void> {
    const folders = manifest.skills.flatMap(({ folder }) => folder ?? []);
    const sources = folders.map((folder) => resolveInBundle(root, folder));
    const skills = new Map(sources.map((source) => [path.basename(source), source]));
    await this.install(bundleMarks(serverId), skills, {
      assertCurrent,
      prefix: manifest.runtime.logicalCommand,
      async mark(directory, name) {
        const document = await readSkill(directory);
        const version = document?.header.version ?? manifest.version ?? '0.0.0';
        const owner = { connectorId: serverId, serverId, assertCurrentScope: assertCurrent };
        const skill = { skillId: name, folderName: name, version, downloadUrl: '' };
        await writeConnectorMetadata(directory, owner, skill);
      },
    });
  }

  removeBundle(serverId: string): Promise<void> {
    return this.remove(bundleMarks(serverId));
  }

  async #write(root: string, writes: readonly (() => Promise<void>)[]): Promise<void> {
    if (writes.length === 0) return;
    const { withRootWrite, announceChange } = this.#deps;
    try {
      await withRootWrite(root, async () => {
        for (const write of writes) await write();
      });
    } finally {
      announceChange();
    }
  }
}

/** Returns how the skills are marked that come in the bundle of a tool. */
export function bundleMarks(serverId: string): SkillMarks {
  return { install_source: connectorInstallSource, connector_server_id: serverId };
}

/** Returns the first name that no skill in these folders has. */
async function findFreeName(
  roots: readonly string[],
  names: readonly string[],
): Promise<string | undefined> {
  for (const name of names) {
    try {
      for (const root of roots) await checkNames(root, name, name);
      return name;
    } catch (error) {
      if (!hasErrorCode(error, 'SKILL_TARGET_EXISTS', 'SKILL_RUNTIME_NAME_CONFLICT')) throw error;
    }
  }
  return undefined;
}

async function readSkill(directory: string): Promise<SkillDocument | undefined> {
  try {
    return await readNamedSkillMd(skillDocumentPath(directory));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

function remove(root: string, name: string): Promise<void> {
  return removeInstalledDirectory(skillFolderPath(root, name));
}

const switchedOffSetting = defineSetting({
  key: 'switchedOffToolSkills',
  schema: z.array(z.string()),
  default: [],
  scope: 'identity',
});

let instance: ToolSkills | undefined;

export function getToolSkills(): ToolSkills {
  instance ??= new ToolSkills({
    getRoot: getPersonalSkillsDir,
    getShippedRoots: () => getBuiltinSkillsSourceDirs(applicationDirectory()),
    withRootWrite: withPluginRuntimeSourceWrite,
    announceChange: () => getSkillService().announceChange(),
    switchedOff: {
      read: () => getSetting(switchedOffSetting),
      write: (names) => setSetting(switchedOffSetting, names),
    },
  });
  return instance;
}
