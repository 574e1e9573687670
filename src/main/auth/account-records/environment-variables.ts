import { isRecord } from '#shared/json.ts';
import { isFilledText } from './envelope.ts';

/** The environment variables that an organisation sets for its members' programs. */
export interface OrganizationEnvironmentSnapshot {
  revision: number;
  updatedAt: string | null;
  enabledSystemKeys: string[];
  customVariables: { key: string; value: string }[];
  systemVariableValues: ReadonlyMap<string, string>;
}

/** Returns null unless the whole block is valid, because a partial environment could misconfigure programs. */
export function parseEnvironmentVariablesBlock(
  value: unknown,
): OrganizationEnvironmentSnapshot | null {
  const block = isRecord(value) ? value.environment_variables : undefined;
  if (!isRecord(block)) return null;
  const enabledSystemKeys = readList(block.enabled_system_keys, readKey);
  const customVariables = readList(block.custom_variables, readVariable);
  if (!enabledSystemKeys || !customVariables) return null;
  const { revision, updated_at: updatedAt } = block;
  return {
    revision: typeof revision === 'number' && Number.isFinite(revision) ? revision : 0,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : null,
    enabledSystemKeys,
    customVariables,
    systemVariableValues: parseSystemVariableValues(block.system_variables),
  };
}

/** Returns the value of each key. The first entry of a key wins, and invalid entries are skipped. */
export function parseSystemVariableValues(list: unknown): Map<string, string> {
  const values = new Map<string, string>();
  for (const entry of Array.isArray(list) ? list : []) {
    const { key, value }: Record<string, unknown> = isRecord(entry) ? entry : {};
    const text = toText(value);
    if (isFilledText(key) && !values.has(key) && text !== undefined) values.set(key, text);
  }
  return values;
}

function toText(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (!Array.isArray(value)) return undefined;
  return JSON.stringify(value.filter((item) => typeof item === 'string'));
}

/** Returns an empty list for a missing one, and undefined if it is no list or has an invalid item. */
function readList<Item>(
  list: unknown = [],
  read: (item: unknown) => Item | undefined,
): Item[] | undefined {
  if (!Array.isArray(list)) return undefined;
  const items = list.map(read).filter((item) => item !== undefined);
  return items.length === list.length ? items : undefined;
}

function readKey(item: unknown): string | undefined {
  return isFilledText(item) ? item : undefined;
}

function readVariable(item: unknown): { key: string; value: string } | undefined {
  const { key, value }: Record<string, unknown> = isRecord(item) ? item : {};
  return isFilledText(key) && typeof value === 'string' ? { key, value } : undefined;
}
