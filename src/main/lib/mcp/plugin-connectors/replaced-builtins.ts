import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { ConnectorDocument } from '../connectors/connector-document.ts';
import { findByName } from '../connectors/connector-document.ts';
import type { DeclaredConnector } from './plugin-connector-records.ts';

/** Maps plugin connector keys to the built-in connectors that were switched off in their favour. */
export const replacedBuiltinsSetting = defineSetting({
  key: 'pluginManagedBuiltins',
  schema: z.record(z.string(), z.string()),
  default: {},
  scope: 'identity',
});

export type ReplacedBuiltins = Readonly<Record<string, string>>;

/** Switches built-in connectors off that an active plugin connector replaces, and returns the new map. */
export function replaceBuiltins(
  document: ConnectorDocument,
  replaced: ReplacedBuiltins,
  active: readonly DeclaredConnector[],
): ReplacedBuiltins {
  const next = { ...replaced };
  for (const { key, connectorId } of active) {
    const record = findByName(document, connectorId);
    if (record?.source !== 'builtin_connector' || !record.enabled) continue;
    record.enabled = false;
    next[key] = record.name;
  }
  return next;
}

/** Switches the built-in connectors on again whose keys `isReleased` selects, and returns the new map. */
export function restoreBuiltins(
  document: ConnectorDocument,
  replaced: ReplacedBuiltins,
  isReleased: (key: string) => boolean,
): ReplacedBuiltins {
  const kept = Object.entries(replaced).filter(([key, name]) => {
    if (!isReleased(key)) return true;
    const record = findByName(document, name);
    if (record) record.enabled = true;
    return false;
  });
  return Object.fromEntries(kept);
}
