import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { getLogger, type Logger } from './logger.ts';

/** Returns the log file to show for an MCP server, or the log directory if there is none. Never throws. */
export async function getMcpDiagnosticLogPath(
  serverName: string,
  logger: Pick<Logger, 'init' | 'getSessionDirectory' | 'getLogsDirectory'> = getLogger(),
): Promise<string> {
  let directory = logger.getLogsDirectory();
  try {
    await logger.init();
    directory = logger.getSessionDirectory();
    return (await findLog(directory, serverName)) ?? directory;
  } catch {
    return directory;
  }
}

async function findLog(directory: string, serverName: string): Promise<string | undefined> {
  if ((await listFiles(directory)).includes('main.log')) return path.join(directory, 'main.log');
  const names = (await listFiles(path.join(directory, 'main'))).toSorted().toReversed();
  const findByPrefix = (prefix: string) =>
    names.find((name) => name.toLowerCase().startsWith(prefix) && /\.log$/i.test(name));
  const name = findByPrefix(`mcp-${serverName.toLowerCase()}-`) ?? findByPrefix('mcp-');
  return name && path.join(directory, 'main', name);
}

async function listFiles(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map(({ name }) => name);
}
