import { toTrimmedText } from '#shared/json.ts';
import type { BridgeServerForm } from './custom-config.ts';

/** The fields of a stored connector that decide whether a page may replace it. */
export interface ExistingEntry {
  _source?: unknown;
  _installSource?: unknown;
  _managedByPlugin?: unknown;
  _builtinId?: unknown;
}

export type SaveDecision =
  | { action: 'create' | 'replace' }
  | { action: 'reject'; error: 'CONNECTOR_NOT_CONFIGURABLE' | 'NAME_CONFLICT' };

/** Decides what saving a form under a name does to the connector that has the name already. */
export function decideCustomServerSave(
  form: BridgeServerForm,
  existing: ExistingEntry | undefined,
  { overwriteExisting = false }: { overwriteExisting?: boolean } = {},
): SaveDecision {
  if (!existing) return { action: 'create' };
  if (!isBridgeConfigurableEntry(existing)) {
    return { action: 'reject', error: 'CONNECTOR_NOT_CONFIGURABLE' };
  }
  const mayReplace = overwriteExisting
    ? toTrimmedText(form.installSource) === toTrimmedText(existing._installSource)
    : existing._source === 'enterprise';
  return mayReplace ? { action: 'replace' } : { action: 'reject', error: 'NAME_CONFLICT' };
}

/** Connectors of the public market, of plugins and of the application are configured in their own places. */
function isBridgeConfigurableEntry({
  _source,
  _managedByPlugin,
  _builtinId,
}: ExistingEntry): boolean {
  return _source !== 'market' && _managedByPlugin === undefined && _builtinId === undefined;
}
