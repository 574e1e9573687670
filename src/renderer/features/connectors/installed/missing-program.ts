import { fileNameOf } from '#shared/files/file-name.ts';
import type { ConnectorFailure } from '#shared/mcp/connector.ts';

export interface MissingProgram {
  name: string;
  /** Where the user can download it, if that is known. */
  url?: string;
}

const uv = { name: 'uv', url: 'https://docs.astral.sh/uv/getting-started/installation/' };
const node = { name: 'Node.js', url: 'https://nodejs.org/en/download' };
const python = { name: 'Python', url: 'https://www.python.org/downloads/' };
const docker = { name: 'Docker', url: 'https://docs.docker.com/get-started/get-docker/' };

/** The products that bring the commands with which most connectors start. */
const products = new Map<string, MissingProgram>([
  ['uv', uv],
  ['uvx', uv],
  ['node', node],
  ['npm', node],
  ['npx', node],
  ['python', python],
  ['python3', python],
  ['docker', docker],
]);

/** Returns the program that this computer lacks, if that is why the connector did not start. */
export function findMissingProgram(failure?: ConnectorFailure): MissingProgram | undefined {
  if (failure?.code !== 'process_not_found') return undefined;
  const [, command] = /^spawn (.+) ENOENT$/.exec(failure.message) ?? [];
  if (!command) return undefined;
  const name = fileNameOf(command);
  return products.get(name.replace(/\.(?:exe|cmd)$/i, '').toLowerCase()) ?? { name };
}
