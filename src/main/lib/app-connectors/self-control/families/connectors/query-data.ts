import { isRecord } from '#shared/json.ts';

/** Returns the data with a name in each connector's record that has only an id, at any depth. */
export function enrichConnectorQueryData(
  data: unknown,
  findName: (id: string) => string | undefined,
): unknown {
  if (Array.isArray(data)) return data.map((item) => enrichConnectorQueryData(item, findName));
  if (!isRecord(data)) return data;
  const name = typeof data.name === 'string' ? undefined : nameOf(data, findName);
  const named = name === undefined ? data : { ...data, name };
  return Object.fromEntries(
    Object.entries(named).map(([key, value]) => [key, enrichConnectorQueryData(value, findName)]),
  );
}

function nameOf(
  record: Record<string, unknown>,
  findName: (id: string) => string | undefined,
): string | undefined {
  const name = typeof record.id === 'string' ? findName(record.id) : undefined;
  const isBrowser = 'relayRunning' in record || 'extensionConnected' in record;
  return name ?? (isBrowser ? 'browser' : undefined);
}
