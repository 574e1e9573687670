import path from 'node:path';
import { secretName } from '#main/lib/extensions/plugins/package/connectors.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isRecord, type JsonValue } from '#shared/json.ts';
import { type StoredServerConfig, storedServerConfigSchema } from '#shared/mcp/server-config.ts';
import { convertForeignEntry } from '../connector-service/config-text.ts';

const placeholder = /\$\{([^{}]+)\}/g;
/** Packages refer to their own folder by this variable, whichever application they were written for. */
const pluginRootName = /^(?:[A-Z]+_)*PLUGIN_ROOT$/;

/**
 * Returns the connector's configuration from the plugin's `.mcp.json`. Placeholders that are left over become
 * parameters, which the user has to fill in before the connector starts. Throws if the entry is invalid.
 */
export function toPluginServerConfig(
  entry: unknown,
  { pluginDir, displayName }: { pluginDir: string; displayName: string },
): StoredServerConfig {
  const converted = convertForeignEntry(entry);
  if (!converted) throw new Error('The server entry is not an object');
  // The other underscored fields belong to the application.
  const own = Object.entries(converted).filter(
    ([name]) => name === '_setup' || (!name.startsWith('_') && name !== 'enabled'),
  );
  const config = resolveTexts(Object.fromEntries(own) as { [name: string]: JsonValue }, pluginDir);
  const keys = listPlaceholders(config);
  return storedServerConfigSchema.parse({
    ...config,
    _displayName: displayName,
    ...(keys.length > 0 && {
      _marketParameterDefinitions: keys.map((key) => ({
        key,
        required: true,
        sensitive: secretName.test(key),
      })),
    }),
  });
}

/** Returns whether a text anywhere in the value still has a placeholder. */
export function hasPlaceholder(value: unknown): boolean {
  if (typeof value === 'string') return value.search(placeholder) >= 0;
  if (Array.isArray(value)) return value.some(hasPlaceholder);
  return isRecord(value) && Object.values(value).some(hasPlaceholder);
}

/** Returns a digest of the configuration without the user's parameter values. */
export function digestTemplate({ _parameters, ...template }: StoredServerConfig): string {
  return canonicalJsonDigest(template);
}

function resolveTexts(value: { [name: string]: JsonValue }, pluginDir: string): typeof value {
  const resolve = (item: JsonValue): JsonValue => {
    if (typeof item === 'string') return resolveText(item, pluginDir);
    if (Array.isArray(item)) return item.map(resolve);
    return isRecord(item) ? resolveTexts(item, pluginDir) : item;
  };
  const resolved = Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, resolve(item)]),
  );
  const { command } = resolved;
  // A relative program is part of the package, while connectors run in a folder of their own.
  if (typeof command === 'string' && /^\.[/\\]/.test(command)) {
    resolved.command = path.join(pluginDir, command);
  }
  return resolved;
}

function resolveText(text: string, pluginDir: string): string {
  return text.replaceAll(placeholder, (original, expression: string) => {
    if (pluginRootName.test(expression)) return pluginDir;
    const fallback = expression.indexOf(':-');
    return fallback < 0 ? original : expression.slice(fallback + 2);
  });
}

function listPlaceholders(value: unknown): string[] {
  const keys = new Set<string>();
  const visit = (item: unknown): void => {
    if (typeof item === 'string') {
      for (const [, key] of item.matchAll(placeholder)) keys.add(key!);
    } else if (Array.isArray(item)) {
      item.forEach(visit);
    } else if (isRecord(item)) {
      Object.values(item).forEach(visit);
    }
  };
  visit(value);
  return Array.from(keys);
}
