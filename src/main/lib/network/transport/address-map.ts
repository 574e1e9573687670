import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressMap, addressMapVariable, isAddressMap } from '#shared/address-map.ts';

/** Reads the development address map named in the environment. Returns undefined in production. */
export function readAddressMap(environment: NodeJS.ProcessEnv): AddressMap | undefined {
  const file = environment[addressMapVariable];
  if (!file) return undefined;
  const map: unknown = JSON.parse(readFileSync(file, 'utf8'));
  if (!isAddressMap(map)) throw new Error(`The address map ${file} is damaged`);
  return map;
}

let servicesReady: Promise<unknown> | undefined;

/**
 * Resolves when the services in the address map listen. `npm start` starts them beside this process and sends it a
 * message then. Until the first start of all, the map does not exist.
 */
export async function whenLocalServicesReady(): Promise<void> {
  if (!process.connected || !process.env[addressMapVariable]) return;
  servicesReady ??= once(process, 'message');
  await servicesReady;
}
