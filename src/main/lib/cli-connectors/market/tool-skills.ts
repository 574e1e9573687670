import { cp, readFile } from 'node:fs/promises';
import path from 'node:path';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { withPluginRuntimeSourceWrite } from '#main/lib/extensions/plugin-runtime/source-watchers/active-watchers.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import {
  type BundledSkill,
  connectorInstallSource,
  inspectExistingSkill,
  writeConnectorMetadata,
} from '#main/lib/extensions/skill-market/connector-skills/bundled-skill.ts';
import { digestSkillDirectory } from '#main/lib/extensions/skills/defaults/tree-digest.ts';
import {
  installDirectory,
  listSkillFolderNames,
  removeInstalledDirectory,
  skillFolderPath,
} from '#main/lib/extensions/skills/skill-directories.ts';
import {
  parseSkillMd,
  readNamedSkillMd,
  type SkillDocument,
  skillDocumentPath,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { type CliBundle, resolveInBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';

/** Records in a skill's document what the tool has brought, so that a changed skill is recognised. */
const digestKey = 'connector_skill_digest';

interface Deps {
  /** Returns the folder with the current identity's own skills. */
  getRoot: () => string;
  /** Runs a change of the folder while no engine reads it. */
  withRootWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
  /** Called after each change. */
  announceChange: () => void;
}

/** The skills that come with the command-line tools of connectors. Only the identity that uses a tool has them. */
export class ToolSkills {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** A skill of the same name that did not come with the connector stays as it is. */
  async install(
    serverId: string,
    { root: bundleRoot, manifest }: CliBundle,
    assertCurrentScope: () => void,
  ): Promise<void> {
    const { getRoot, withRootWrite, announceChange } = this.#deps;
    const root = getRoot();
    for (const { folder } of manifest.skills) {
      if (folder === undefined) continue;
      const source = resolveInBundle(bundleRoot, folder);
      const document = await readNamedSkillMd(skillDocumentPath(source));
      const folderName = path.basename(source);
      const version = document?.header.version ?? manifest.version ?? '0.0.0';
      const skill: BundledSkill = { skillId: folderName, folderName, version, downloadUrl: '' };
      const directory = skillFolderPath(root, folderName);
      const existing = await inspectExistingSkill(directory, serverId, skill);
      const earlier = existing.sameSource ? await readSkill(directory) : undefined;
      const digest = await digestSkillDirectory(source);
      assertCurrentScope();
      if (existing.exists && !earlier) continue;
      // Many makers leave the version as it is when they change a skill.
      if (digest !== undefined && earlier?.data[digestKey] === digest) continue;
      await withRootWrite(root, () =>
        installDirectory(directory, async (staged) => {
          await cp(source, staged, { recursive: true });
          const owner = { connectorId: serverId, serverId, assertCurrentScope };
          await writeConnectorMetadata(staged, owner, skill);
          const isDisabled = earlier?.header.disabled || undefined;
          await updateSkillMd(staged, { [digestKey]: digest, disabled: isDisabled });
        }),
      );
      announceChange();
    }
    const names = manifest.skills.map(({ folder }) => folder && path.basename(folder));
    assertCurrentScope();
    await this.remove(serverId, { except: names });
  }

  async remove(
    serverId: string,
    { except = [] }: { except?: readonly (string | undefined)[] } = {},
  ): Promise<void> {
    const { getRoot, withRootWrite, announceChange } = this.#deps;
    const root = getRoot();
    for (const name of await listSkillFolderNames(root)) {
      if (except.includes(name)) continue;
      const directory = skillFolderPath(root, name);
      const { data } = await readSkill(directory);
      const isOwn =
        data.install_source === connectorInstallSource && data.connector_server_id === serverId;
      if (!isOwn) continue;
      await withRootWrite(root, () => removeInstalledDirectory(directory));
      announceChange();
    }
  }
}

async function readSkill(directory: string): Promise<SkillDocument> {
  return parseSkillMd(await readFile(skillDocumentPath(directory), 'utf8').catch(() => ''));
}

let instance: ToolSkills | undefined;

export function getToolSkills(): ToolSkills {
  instance ??= new ToolSkills({
    getRoot: getPersonalSkillsDir,
    withRootWrite: withPluginRuntimeSourceWrite,
    announceChange: () => getSkillService().announceChange(),
  });
  return instance;
}
