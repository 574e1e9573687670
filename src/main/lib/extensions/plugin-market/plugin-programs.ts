import { isRecord } from '#shared/json.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import { mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import type { PluginProgram } from '#shared/plugins/plugin-records.ts';
import { readPluginMcpFile } from '../plugins/package/connectors.ts';
import { type PluginManifest, readPluginManifest } from '../plugins/package/manifest.ts';
import { getPluginDirectories, type PluginDirectories } from '../plugins/plugin-roots.ts';
import { readPluginHooks } from '../plugin-runtime/read-hooks.ts';

/**
 * Describes what a plugin runs on this computer: its hooks, which start by themselves, and its connectors, or only those
 * with the given ids.
 */
export async function describePluginPrograms(
  rootPath: string,
  manifest: PluginManifest,
  t: PageTranslator,
  connectorIds?: readonly string[],
): Promise<PluginProgram[]> {
  const { mcpServers = {} } = (await readPluginMcpFile(rootPath)) ?? {};
  const connectors = Object.entries(mcpServers).filter(
    ([id]) => connectorIds?.includes(id) ?? true,
  );
  return [
    ...(await describePluginHooks(rootPath, manifest, t)),
    ...connectors.map(([name, server]) => ({
      title: t('plugins.program.connector', { name }),
      ...describeEntry(server, t),
    })),
  ];
}

/** Describes what an installed plugin runs, or would run once the user switches its connectors on. */
export async function describeInstalledPrograms(
  folderName: string,
  t: PageTranslator,
  directories: Pick<PluginDirectories, 'resolveUserPluginDir'> = getPluginDirectories(),
): Promise<PluginProgram[]> {
  const { directory } = await directories.resolveUserPluginDir(folderName);
  return describePluginPrograms(directory, await readPluginManifest(directory), t);
}

async function describePluginHooks(
  rootPath: string,
  manifest: PluginManifest,
  t: PageTranslator,
): Promise<PluginProgram[]> {
  // An engine gets none of the hooks either if one of them is malformed.
  const hooks = await readPluginHooks({ pluginId: '', rootPath, manifest }).catch(() => []);
  return hooks.map(({ event, matcher, handler }) => ({
    title: t('plugins.program.hook', { event: matcher ? `${event} (${matcher})` : event }),
    ...describeHandler(handler),
  }));
}

/** Returns whether the program runs files of the plugin, so that a new version can change what it does. */
export function runsOwnFiles({ subject, details = [] }: PluginProgram): boolean {
  const values = [subject, ...details.map(({ value }) => value)];
  return /^['"]?\.[/\\]/.test(subject) || values.some((value) => value.includes('PLUGIN_ROOT'));
}

/** Puts the programs into one text, for a request that the user decides about. */
export function listPrograms(programs: readonly PluginProgram[]): string {
  return programs
    .map(({ title, subject, details = [] }) =>
      [title, subject, ...details.map(({ name, value }) => `${name}: ${value}`)].join('\n'),
    )
    .join('\n\n');
}

function describeHandler(handler: Record<string, unknown>): Pick<PluginProgram, 'subject'> {
  const { type, command, ...rest } = handler;
  const isPlain = (type ?? 'command') === 'command' && typeof command === 'string';
  return {
    subject: isPlain && Object.keys(rest).length === 0 ? command : JSON.stringify(handler, null, 2),
  };
}

/** Shows an entry as it is written if it has fields that other applications have added. */
function describeEntry(entry: unknown, t: PageTranslator): Omit<PluginProgram, 'title'> {
  const { data } = mcpServerConfigSchema.safeParse(entry);
  const isKnown = data && isRecord(entry) && Object.keys(entry).every((field) => field in data);
  return isKnown ? describeServer(data, t) : { subject: JSON.stringify(entry, null, 2) };
}
