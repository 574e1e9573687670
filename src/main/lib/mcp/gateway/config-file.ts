import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Tells local programs of the same user how to reach the gateway. */
interface McpAdaptorConfigFile {
  url: string;
  token: string;
  headers: { 'x-api-key': string };
  /** Present while the payment channel-proof service is enabled. */
  vezevireChannelProofUrl?: string;
}

/** Writes the file so that only its owner can read it. The gateway works without it, so a failure is only logged. */
export async function writeMcpAdaptorUrlFile(
  file: string,
  { url, token, vezevireChannelProofUrl }: Omit<McpAdaptorConfigFile, 'headers'>,
  log: CategoryLogger,
): Promise<void> {
  const headers = { 'x-api-key': token };
  const config: McpAdaptorConfigFile = { url, token, headers, vezevireChannelProofUrl };
  try {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(file, `${JSON.stringify(config, null, 2)}\n`);
    log.info('MCP Adaptor config file written', { file, url });
  } catch (error) {
    log.warn('Failed to write MCP Adaptor config file', { file, error: errorMessage(error) });
  }
}

/** Removes the file. Its token is useless once the gateway has stopped, so a failure is only logged. */
export async function removeMcpAdaptorUrlFile(file: string, log: CategoryLogger): Promise<void> {
  try {
    await rm(file, { force: true });
  } catch (error) {
    log.warn('Failed to remove MCP Adaptor config file', { file, error: errorMessage(error) });
  }
}
