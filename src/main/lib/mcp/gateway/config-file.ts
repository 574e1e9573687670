import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** By which programs of the same user find the gateway. */
export interface McpAdaptorConfigFile {
  url: string;
  token: string;
  headers: { 'x-api-key': string };
}

/** Only the user can read it. The gateway works without it, so a failure is no more than a warning. */
export async function writeMcpAdaptorUrlFile(
  file: string,
  { url, token }: Pick<McpAdaptorConfigFile, 'url' | 'token'>,
  log: CategoryLogger,
): Promise<void> {
  const config: McpAdaptorConfigFile = { url, token, headers: { 'x-api-key': token } };
  try {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(file, `${JSON.stringify(config, null, 2)}\n`);
  } catch (error) {
    log.warn('Failed to write MCP Adaptor config file', { file, error: errorMessage(error) });
  }
}

export async function removeMcpAdaptorUrlFile(file: string): Promise<void> {
  await rm(file, { force: true });
}
