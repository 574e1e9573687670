import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstalledPlugin } from '#shared/plugins/plugin-records.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';

/** A connector as the user sees it. Only built-in ones have texts in both languages. */
export interface ConnectorEntry {
  name: string;
  displayName: string;
  enabled: boolean;
  display?: {
    name: string;
    nameEn: string;
    description: string;
    descriptionEn: string;
    category: string;
  };
}

type Plugin = Pick<
  InstalledPlugin,
  'folderName' | 'name' | 'version' | 'description' | 'descriptionZh' | 'category' | 'icon'
> & {
  skills?: readonly { name: string }[];
  connectors?: readonly { id: string }[];
  commands?: readonly { name: string }[];
};

interface Sources {
  listSkills: () => Promise<readonly (InstalledSkill & { category?: string })[]>;
  queryConnectors: () => Promise<
    { success: true; connectors: readonly ConnectorEntry[] } | { success: false }
  >;
  listPlugins: () => Promise<readonly Plugin[]>;
  log: CategoryLogger;
}

/** Collects what is enabled on this computer. A collector that fails returns an empty list. */
export interface EnvCollectors {
  collectEnabledSkills: () => Promise<object[]>;
  collectEnabledConnectors: () => Promise<object[]>;
  collectInstalledPlugins: () => Promise<object[]>;
}

export function createEnvCollectors(sources: Sources): EnvCollectors {
  const { listSkills, queryConnectors, listPlugins, log } = sources;
  const orEmpty = (name: string, collect: () => Promise<object[]>) => async () => {
    try {
      return await collect();
    } catch (error) {
      log.warn(`${name} failed`, { error: errorMessage(error) });
      return [];
    }
  };
  return {
    collectEnabledSkills: orEmpty('collectEnabledSkills', async () => {
      const skills = (await listSkills()).filter(({ disabled }) => !disabled);
      return skills.map(({ folderName, name, nameZh, description, source, category }) => ({
        id: folderName || name,
        name,
        ...(nameZh && { nameZh }),
        description,
        source,
        ...(category && { category }),
      }));
    }),
    collectEnabledConnectors: orEmpty('collectEnabledConnectors', async () => {
      const overview = await queryConnectors();
      if (!overview.success) return [];
      const enabled = overview.connectors.filter((connector) => connector.enabled);
      return enabled.map(({ name: id, displayName, display }) =>
        display ? { id, ...display } : { id, name: displayName },
      );
    }),
    collectInstalledPlugins: orEmpty('collectInstalledPlugins', async () =>
      (await listPlugins()).map((plugin) => {
        const { folderName: id, name, version, description, descriptionZh } = plugin;
        const { category, icon, skills, connectors, commands } = plugin;
        const optional = {
          version,
          description,
          descriptionZh,
          category,
          icon,
          skills: skills?.map((skill) => skill.name),
          connectors: connectors?.map((connector) => connector.id),
          commands: commands?.map((command) => command.name),
        };
        const present = Object.entries(optional).filter(([, value]) => value !== undefined);
        return { id, name, ...Object.fromEntries(present) };
      }),
    ),
  };
}

/** Replaces one list of an environment's metadata. */
interface EnvMetadataOperation {
  op: 'replace';
  path: `/${string}`;
  value: readonly object[];
}

export interface EnvMetadataClient {
  patchMetadata: (
    environmentId: string,
    operations: readonly EnvMetadataOperation[],
  ) => Promise<unknown>;
}

/** Tells the remote-control service which skills, connectors and plugins remote clients can offer. Never throws. */
export async function pushEnvMetadata(
  client: EnvMetadataClient,
  environmentId: string,
  collectors: EnvCollectors,
  log: CategoryLogger,
): Promise<{ ok: true } | { ok: false; error: string }> {
  log.info('pushEnvMetadata triggered', { environmentId });
  try {
    const lists = {
      skills: await collectors.collectEnabledSkills(),
      connectors: await collectors.collectEnabledConnectors(),
      plugins: await collectors.collectInstalledPlugins(),
    };
    const operations = Object.entries(lists).map(([name, value]): EnvMetadataOperation => ({
      op: 'replace',
      path: `/${name}`,
      value,
    }));
    await client.patchMetadata(environmentId, operations);
    const counts = Object.entries(lists).map(([name, { length }]) => [name, length]);
    log.info('pushed env metadata', Object.fromEntries(counts));
    return { ok: true };
  } catch (error) {
    const message = errorMessage(error);
    log.warn('pushEnvMetadata failed', { error: message });
    return { ok: false, error: message };
  }
}
