import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getCliExecutionMode } from '../../connector-service/cli/execution-mode.ts';
import {
  HttpCliConfigError,
  isSameFile,
  parseConfig,
  readSnapshot,
  writePrivateFile,
} from './http-cli-config-file.ts';

/**
 * Moves command-line tools that an earlier version has stored among the MCP servers, where they would be started as
 * such. Returns whether the file was changed. Throws, and changes nothing, if it is invalid or edited meanwhile.
 */
export async function repairHttpCliConfig(
  file: string,
  log: Pick<CategoryLogger, 'warn'>,
): Promise<boolean> {
  const source = await readSnapshot(file);
  if (!source) return false;
  const config = parseConfig(source.bytes);
  const { mcpServers = {}, cliConnectors = {} } = config;
  const misplaced = Object.entries(mcpServers).filter(
    ([name, entry]) =>
      getCliExecutionMode(entry) === 'managed_http_proxy' && !Object.hasOwn(cliConnectors, name),
  );
  if (misplaced.length === 0) return false;
  const names = new Set(misplaced.map(([name]) => name));
  const repaired = {
    ...config,
    mcpServers: Object.fromEntries(Object.entries(mcpServers).filter(([name]) => !names.has(name))),
    cliConnectors: { ...cliConnectors, ...Object.fromEntries(misplaced) },
  };
  const staged = `${file}.${randomUUID()}`;
  await writePrivateFile(staged, Buffer.from(JSON.stringify(repaired, null, 2)), log);
  try {
    const current = await readSnapshot(file);
    if (!current || !isSameFile(current.status, source.status)) {
      throw new HttpCliConfigError('source_changed');
    }
    await renameWithRetry(staged, file);
  } catch (error) {
    await rm(staged, { force: true });
    throw error;
  }
  return true;
}
