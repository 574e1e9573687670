import { fileNameOf } from '../files/file-name.ts';

/** A product that connectors start with, such as Node.js. */
export interface ConnectorProgram {
  name: string;
  /** Where the user can download it, if that is known. */
  url?: string;
  /** Whether the application can install it. */
  isInstallable?: boolean;
}

const uv = {
  name: 'uv',
  url: 'https://docs.astral.sh/uv/getting-started/installation/',
  isInstallable: true,
};
const node = { name: 'Node.js', url: 'https://nodejs.org/en/download' };
const python = { name: 'Python', url: 'https://www.python.org/downloads/' };
const docker = { name: 'Docker', url: 'https://docs.docker.com/get-started/get-docker/' };

/** The products that bring the commands with which most connectors start. */
const products = new Map<string, ConnectorProgram>([
  ['uv', uv],
  ['uvx', uv],
  ['node', node],
  ['npm', node],
  ['npx', node],
  ['python', python],
  ['python3', python],
  ['docker', docker],
]);

/** Returns the product that brings a connector's command. */
export function findConnectorProgram(command: string): ConnectorProgram {
  return products.get(programKey(command)) ?? { name: fileNameOf(command) };
}

/** Returns whether two commands start the same program, which may lie in different folders. */
export function isSameProgram(one?: string, other?: string): boolean {
  return programKey(one) === programKey(other);
}

/** Returns the command's name without its folder. */
export function programKey(command = ''): string {
  return fileNameOf(command)
    .replace(/\.(?:exe|cmd)$/i, '')
    .toLowerCase();
}
