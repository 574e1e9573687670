import type * as z from 'zod';
import type { ShellWindow } from '#platform/shell/api.ts';
import { parseJson } from '#shared/json.ts';

export type GetWindow = () => ShellWindow | undefined;

/** A setting that the page keeps in its own storage. */
export interface PageValueRow<Value = unknown> {
  key: string;
  storageKey: string;
  schema: z.ZodType<Value>;
  default: Value;
  type: 'string' | 'boolean';
  options?: readonly Value[];
  description: string;
}

/** Reads the value from the page. Without a page, or with an invalid value, it returns the default. */
export async function readPageValue<Value>(
  getWindow: GetWindow,
  { storageKey, schema, default: initial }: PageValueRow<Value>,
): Promise<Value> {
  const stored = await readRendererStorage(getWindow(), storageKey);
  return schema.safeParse(parseJson(stored ?? '')).data ?? initial;
}

async function readRendererStorage(
  window: ShellWindow | undefined,
  storageKey: string,
): Promise<string | undefined> {
  if (!window || window.isClosed) return undefined;
  try {
    const script = `localStorage.getItem(${JSON.stringify(storageKey)})`;
    const stored = await window.page.evaluate(script);
    return typeof stored === 'string' ? stored : undefined;
  } catch {
    // The page may be loading, or run in a browser that the application cannot reach.
    return undefined;
  }
}
