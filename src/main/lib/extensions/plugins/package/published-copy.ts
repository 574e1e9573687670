import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isRecord } from '#shared/json.ts';
import { copyPackageFolder } from './package-files.ts';
import { listServerFiles, pluginMcpFileName, readPluginMcpFile, secretName } from './connectors.ts';
import { parseManifest, pluginManifestLocations, writeManifest } from './manifest.ts';

const valueFields = ['env', 'environment', 'headers', 'http_headers'];
const urlFields = ['url', 'httpUrl', 'serverUrl'];
const authorizationScheme = /^(?:Basic|Bearer|Token) /i;
/** Matches settings such as MAX_TOKENS=4096, which only sound like a secret. */
const plainSetting = /^(?:\d{0,5}|true|false)$/i;

/**
 * Copies an installed plugin for other people, without the user's secrets. Placeholders replace the keys of its
 * connectors, so that whoever installs it is asked for their own.
 */
export async function copyPluginForOthers(directory: string, copy: string): Promise<void> {
  await copyPackageFolder(directory, copy, { includeSensitive: false });
  const content = await readPluginMcpFile(copy);
  if (!content) return;
  const servers = mapFields(content.mcpServers, (_name, server) =>
    isRecord(server) ? mapFields(server, replaceSecrets) : server,
  );
  await removeManifestServers(copy);
  const text = JSON.stringify({ ...content, mcpServers: servers }, null, 2);
  await writeFileAtomic(path.join(copy, pluginMcpFileName), text, { mode: 0o644 });
}

/** Removes the servers that the manifests name, with the user's keys. */
async function removeManifestServers(pluginDir: string): Promise<void> {
  for (const location of pluginManifestLocations) {
    const file = path.join(pluginDir, location);
    const manifest = parseManifest(await readFile(file, 'utf8').catch(() => ''));
    if (manifest?.mcpServers === undefined) continue;
    const { mcpServers, ...others } = manifest;
    for (const named of listServerFiles(pluginDir, mcpServers)) await rm(named, { force: true });
    await writeManifest(file, others);
  }
}

function replaceSecrets(field: string, value: unknown): unknown {
  if (valueFields.includes(field) && isRecord(value)) return mapFields(value, replaceSecret);
  if (urlFields.includes(field) && typeof value === 'string') {
    return value.replaceAll(
      /([?&]([^?=&#]+)=)([^&#]+)/g,
      (_match, lead: string, name: string, text: string) =>
        lead + String(replaceSecret(name, text)),
    );
  }
  const isCommand = field === 'args' || field === 'command';
  return isCommand && Array.isArray(value) ? value.map(replaceInArgument) : value;
}

/** An argument can hold a secret after its name, as in "--api-key=…" and "API_KEY=…", or after an option. */
function replaceInArgument(argument: unknown, index: number, all: readonly unknown[]): unknown {
  if (typeof argument !== 'string') return argument;
  const [, lead, name, value] = /^(-{0,2}([\w-]+)=)(.+)$/s.exec(argument) ?? [];
  if (lead && name) return `${lead}${String(replaceSecret(name, value))}`;
  const option = /^--?([\w-]+)$/.exec(String(all[index - 1]))?.[1];
  return option && !argument.startsWith('-') ? replaceSecret(option, argument) : argument;
}

function replaceSecret(name: string, value: unknown): unknown {
  const isSecret = typeof value === 'string' && secretName.test(name) && !plainSetting.test(value);
  if (!isSecret || value.includes('${')) return value;
  return `${authorizationScheme.exec(value)?.[0] ?? ''}\${${name}}`;
}

function mapFields(
  fields: Readonly<Record<string, unknown>>,
  change: (name: string, value: unknown) => unknown,
): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, change(name, value)]),
  );
}
