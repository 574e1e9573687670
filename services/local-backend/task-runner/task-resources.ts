import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { isOfficeSkillMention } from '#shared/office-skills.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import type { ConnectorMarket } from '../connector-market/connector-market.ts';
import type { ExtensionMarket } from '../extension-market/extension-market.ts';
import { type PackageFiles, readText } from '../extension-market/package-files.ts';
import { readJsonFile, writePrivateFile } from '../core/private-file.ts';
import { TaskError } from './task-error.ts';
import { agentNode, proxyOrigin } from './task-sandbox.ts';

/** An MCP server that the agent reaches through its proxy, or starts in its sandbox. */
export type TaskConnector =
  | { name: string; url: string }
  | { name: string; command: string; args: string[]; env: Record<string, string> };

/** What the prompts of a task have given to it besides files. */
export interface TaskResources {
  /** The files of each skill and expert kit, by the name of its folder. */
  packages: ReadonlyMap<string, PackageFiles>;
  connectors: readonly TaskConnector[];
}

interface Options {
  extensions: Pick<ExtensionMarket, 'findPackage'>;
  connectors: Pick<ConnectorMarket, 'find'>;
}

const mention = /@\[(skill|plugin|mcp-server):([^\s:[\]]+)(?::([^[\]]*))?\]/g;
const packageRoot = /\$(?:\{(?:CLAUDE|DOVRI)_PLUGIN_ROOT\}|(?:CLAUDE|DOVRI)_PLUGIN_ROOT\b)/g;
/** Stands for the folder of all packages until it is known where the agent sees it. */
const packagesFolder = '${PACKAGES}';

const kitServersSchema = z.object({
  mcpServers: z.record(
    z.string(),
    z.union([
      z.object({
        command: z.string(),
        args: z.array(z.string()).default([]),
        env: z.record(z.string(), z.string()).default({}),
      }),
      z.object({ url: z.url({ protocol: /^https$/ }) }),
    ]),
  ),
});

/** Returns the tokens in a prompt that mention a skill, an expert kit or a connector which not every task has. */
export function listMentions(text: string): string[] {
  const tokens = Array.from(text.matchAll(mention), ([token]) => token);
  return Array.from(new Set(tokens)).filter((token) => !isOfficeSkillMention(token));
}

/**
 * Returns the tokens in a prompt, and in the earlier ones of its task, that mention a skill, an expert kit or a connector.
 * The file remembers them. Throws if a new one cannot be found.
 */
export function collectMentions(
  file: string,
  text: string,
  find: (tokens: readonly string[]) => TaskResources,
): string[] {
  const known = z.array(z.string()).catch([]).parse(readJsonFile(file));
  const added = listMentions(text).filter((token) => !known.includes(token));
  if (added.length > 0) {
    find(added);
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    writePrivateFile(file, JSON.stringify([...known, ...added]));
  }
  // What an earlier prompt has given may be gone by now, which is no reason to refuse this one.
  const isAvailable = (token: string): boolean => {
    try {
      return find([token]) !== undefined;
    } catch {
      return false;
    }
  };
  return [...known.filter(isAvailable), ...added];
}

/** Finds what the tokens mention. Throws a `TaskError` that names the first one that cannot work in the background. */
export function findTaskResources(tokens: readonly string[], options: Options): TaskResources {
  const packages = new Map<string, PackageFiles>();
  const connectors = new Map<string, TaskConnector>();
  for (const [, kind, key = '', label] of findTokens(tokens)) {
    const name = label || key;
    if (kind === 'mcp-server') {
      connectors.set(key, findConnector(key, name, options));
      continue;
    }
    const found = options.extensions.findPackage(kind === 'skill' ? 'skills' : 'plugins', key);
    if (!found) throw unavailable(`"${name}" is not in the market`);
    const { id, files } = found;
    const folder = `${kind}-${id}`;
    if (kind === 'plugin') {
      packages.set(folder, files);
      for (const connector of readKitConnectors(folder, files))
        connectors.set(connector.name, connector);
    } else {
      const moved = Array.from(
        files,
        ([file, content]) => [`skills/${id}/${file}`, content] as const,
      );
      packages.set(folder, new Map(moved));
    }
  }
  return { packages, connectors: Array.from(connectors.values()) };
}

/** Replaces the packages in the folder. Returns the connectors as the agent has to start them, which sees it as `visible`. */
export function installPackages(
  folder: string,
  visible: string,
  { packages, connectors }: TaskResources,
): TaskConnector[] {
  rmSync(folder, { recursive: true, force: true });
  for (const [name, files] of packages)
    for (const [file, content] of files) {
      const target = path.join(folder, name, file);
      // Anybody can submit a package, so its names may lead elsewhere.
      if (!target.startsWith(folder + path.sep)) continue;
      mkdirSync(path.dirname(target), { recursive: true, mode: 0o700 });
      // Skills may run their scripts directly.
      writeFileSync(target, content, { mode: 0o700 });
    }
  const toVisible = (text: string): string => text.replaceAll(packagesFolder, () => visible);
  return connectors.map((connector) =>
    'url' in connector ? connector : { ...connector, args: connector.args.map(toVisible) },
  );
}

function findTokens(tokens: readonly string[]): RegExpExecArray[] {
  return tokens.flatMap((token) => [...token.matchAll(mention)]);
}

function findConnector(key: string, name: string, { connectors }: Options): TaskConnector {
  const { detail, installConfig } = connectors.find(key) ?? {};
  if (!detail || !installConfig) throw unavailable(`The connector "${name}" is not in the market`);
  const { servers, gateway } = installConfig.config ?? {};
  const [server] = servers ?? [];
  if (detail.connector_kind !== 'mcp' || server?.protocol !== 'http' || !server.url)
    throw unavailable(`The connector "${name}" works only while the application is open`);
  const { data } = z.object({ require_provider_token: z.literal(true) }).safeParse(gateway);
  if (data || !['none', undefined, null].includes(detail.auth_type))
    throw unavailable(`The connector "${name}" needs your sign-in, which only the application has`);
  // The proxy adds the credentials of the gateway.
  return { name: detail.server_key, url: server.url.replace(featureOrigins.mcp, proxyOrigin) };
}

function readKitConnectors(folder: string, files: PackageFiles): TaskConnector[] {
  const { data } = kitServersSchema.safeParse(parseJson(readText(files, '.mcp.json') ?? ''));
  return Object.entries(data?.mcpServers ?? {}).map(([name, server]) => {
    if ('url' in server) return { name, url: server.url };
    const { command, args, env } = server;
    return {
      name,
      command: command === 'node' ? agentNode : command,
      args: args.map((text) => text.replaceAll(packageRoot, () => `${packagesFolder}/${folder}`)),
      env,
    };
  });
}

function unavailable(reason: string): TaskError {
  return new TaskError('RESOURCE_UNAVAILABLE', `${reason}. Remove it from the message.`);
}
