import type { LookupFunction } from 'node:net';

type Callback = Parameters<LookupFunction>[2];

/**
 * Returns a lookup that resolves `host` to a fixed address. Other hosts, such as redirect targets, use the
 * system resolver.
 */
export function fixedLookup(host: string, address: string, system: LookupFunction): LookupFunction {
  return (hostname, options, callback) => {
    if (hostname === host) answer([address], options.all, callback);
    else system(hostname, options, callback);
  };
}

/** Returns a lookup that tries the system resolver first and `resolve` when that fails. */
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
