import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { configBuckets, type CustomMcpConfig, rebaseSharedCustomConfig } from '../config-merge.ts';
import { replaceFileSync } from '#platform/system/replace-file.ts';

/** What each document held when it was last read or committed. */
const bases = new WeakMap<CustomMcpConfig, CustomMcpConfig>();

/** Parses a custom file and checks its outline. The entries are validated when they are used. */
export function parseCustomConfig(text: string): CustomMcpConfig {
  const config: unknown = JSON.parse(text);
  const isValid =
    isRecord(config) &&
    configBuckets.every((bucket) => config[bucket] === undefined || isRecord(config[bucket]));
  if (!isValid) throw new Error('Invalid custom MCP config structure');
  return config;
}

/** A missing file reads as empty. So does an unreadable one, unless `strict` is set. */
export async function readSharedCustomConfig(
  file: string,
  strict: boolean,
): Promise<CustomMcpConfig> {
  const config = await readFile(file, 'utf8')
    .then(parseCustomConfig)
    .catch((error: unknown) => recover(error, strict));
  return remember(config);
}

export function readSharedCustomConfigSync(file: string, strict: boolean): CustomMcpConfig {
  try {
    return remember(parseCustomConfig(readFileSync(file, 'utf8')));
  } catch (error) {
    return remember(recover(error, strict));
  }
}

/** Writes the edits of a document that was read on top of the current file. Any other document replaces it. */
export function commitSharedCustomConfig(
  file: string,
  document: CustomMcpConfig,
  assertCurrent: () => void,
): void {
  const edited: CustomMcpConfig = JSON.parse(JSON.stringify(document));
  const base = bases.get(document);
  const merged = base
    ? rebaseSharedCustomConfig(base, edited, readSharedCustomConfigSync(file, true))
    : edited;
  replaceFileSync(file, JSON.stringify(merged, null, 2), { beforePublish: assertCurrent });
  // With `merged` as the base, the next commit would delete what other writers have added.
  bases.set(document, edited);
}

function recover(error: unknown, strict: boolean): CustomMcpConfig {
  if (strict && errorCode(error) !== 'ENOENT') throw error;
  return {};
}

function remember(config: CustomMcpConfig): CustomMcpConfig {
  bases.set(config, structuredClone(config));
  return config;
}
