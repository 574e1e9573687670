import { createHash } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { dynamicTextsPath, textTablesSchema } from '#shared/dynamic-texts.ts';
import { json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';

/** Returns the route that publishes the texts in `texts.json`, which maps a namespace to its tables. */
export function createTextRoutes({ folder }: { folder: string }): Route[] {
  const texts = new StateFile({
    file: path.join(folder, 'texts.json'),
    schema: z.record(z.string(), textTablesSchema),
    initial: () => ({}),
  });
  const handle: Route['handle'] = ({ url }) => {
    const data = new Map(Object.entries(texts.read())).get(url.searchParams.get('namespace') ?? '');
    const version = createHash('sha256')
      .update(JSON.stringify(data ?? {}))
      .digest('hex');
    return json({ version, data: data ?? {} });
  };
  return [{ method: 'GET', path: dynamicTextsPath, handle }];
}
