import type { LookupFunction } from 'node:net';

type Callback = Parameters<LookupFunction>[2];

/** Finds the address for the host. Others, where an answer may redirect to, are left to the system. */
export function fixedLookup(host: string, address: string, system: LookupFunction): LookupFunction {
  return (hostname, options, callback) => {
    if (hostname === host) answer([address], options.all, callback);
    else system(hostname, options, callback);
  };
}

/** Asks the system first, and `resolve` where it knows nothing. */
export function fallbackLookup(
  system: LookupFunction,
  resolve: (hostname: string) => Promise<readonly string[]>,
): LookupFunction {
  return (hostname, options, callback) => {
    system(hostname, options, (error, address, family) => {
      if (!error) {
        callback(null, address, family);
        return;
      }
      void resolve(hostname).then((addresses) => {
        if (addresses.length > 0) answer(addresses, options.all, callback);
        else callback(error, address, family);
      });
    });
  };
}

function answer(addresses: readonly string[], all: boolean | undefined, callback: Callback): void {
  const [first = ''] = addresses;
  if (all)
    callback(
      null,
      addresses.map((address) => ({ address, family: 4 })),
    );
  else callback(null, first, 4);
}
