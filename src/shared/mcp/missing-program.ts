import type { ConnectorFailure } from './connector.ts';
import { type ConnectorProgram, findConnectorProgram } from './programs.ts';

/** Returns the program that this computer lacks, if that is why the connector did not start. */
export function findMissingProgram(failure?: ConnectorFailure): ConnectorProgram | undefined {
  if (failure?.code !== 'process_not_found') return undefined;
  const [, command] = /^spawn (.+) ENOENT$/.exec(failure.message) ?? [];
  return command ? findConnectorProgram(command) : undefined;
}
