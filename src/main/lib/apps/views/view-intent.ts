import { isGeneratedJsonValue } from '#shared/apps/descriptors/schema-descriptors.ts';
import { isDeclarationIdentifier, isDisplayText } from '#shared/apps/structure.ts';
import type { AppViewIntent } from '#shared/apps/views.ts';
import { isPlainRecord } from '#shared/json.ts';
import { invalid } from './session-view-port.ts';

const maxKeyLength = 256;

/** Returns an intent that application code or a page has written. */
export function validateOpen(value: unknown): AppViewIntent {
  const { viewId, input, key, ...others } = isPlainRecord(value) ? value : {};
  const isValid =
    isDeclarationIdentifier(viewId) &&
    (input === undefined || isGeneratedJsonValue(input)) &&
    (key === undefined || isDisplayText(key, maxKeyLength)) &&
    Reflect.ownKeys(others).length === 0;
  if (!isValid) throw invalid('The View to open is described wrongly');
  return { viewId, ...(input !== undefined && { input }), ...(key !== undefined && { key }) };
}
