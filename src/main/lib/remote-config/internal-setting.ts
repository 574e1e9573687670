import type * as z from 'zod';
import { defineSetting, type Setting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';

/** Declares a hidden setting that has one value for each combination of `fields`. */
export function defineScopedSetting<Value>(
  prefix: `internal:${string}:`,
  fields: readonly unknown[],
  schema: z.ZodType<Value>,
): Setting<Value | null> {
  const key = prefix + jsonDigest(fields);
  return defineSetting({ key, schema: schema.nullable(), default: null, scope: 'device' });
}

/** Stores the value, or deletes the setting if it is null. */
export function storeOrDelete(setting: Setting<unknown>, value: unknown): void {
  if (value === null) deleteSetting(setting);
  else setSetting(setting, value);
}
