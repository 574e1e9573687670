const operations = [
  'start',
  'retrieve',
  'install',
  'installation',
  'openInstalled',
  'openPreview',
  'readPreviewLog',
] as const;

type Call = (capability: string, operation: string, payload: unknown) => Promise<unknown>;

/** Returns the functions with which an application builds others. `NuvikWork.Builds` describes them. */
export function createBuilds(
  call: Call,
): Readonly<Record<(typeof operations)[number], (request: object) => Promise<unknown>>> {
  const functions = operations.map((operation) => [
    operation,
    (request: object) => call('builds', operation, request),
  ]);
  return Object.freeze(Object.fromEntries(functions));
}
