import { readFileSync } from 'node:fs';
import { type AddressMap, addressMapSchema, addressMapVariable } from '#shared/address-map.ts';

/** Reads the development address map named in the environment. Returns undefined in production. */
export function readAddressMap(environment: NodeJS.ProcessEnv): AddressMap | undefined {
  const file = environment[addressMapVariable];
  return file ? addressMapSchema.parse(JSON.parse(readFileSync(file, 'utf8'))) : undefined;
}
