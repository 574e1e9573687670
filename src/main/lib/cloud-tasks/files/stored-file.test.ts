import { expect, test } from 'vitest';
import type * as z from 'zod';
import { listStoredFiles } from './stored-file.ts';

test('lists the files beside one with an impossible name, and gives up on endless folders', async () => {
  let requests = 0;
  const callStore = async <Content>(
    _method: string,
    address: string,
    schema: z.ZodType<Content>,
  ): Promise<Content> => {
    requests += 1;
    const folder = `/${decodeURIComponent(address.replace('/directories/', ''))}`;
    const item = (name: string, isDirectory = false) => ({
      path: `${folder}/${name}`,
      size: 1,
      is_directory: isDirectory,
    });
    const files = requests === 1 ? [item(String.raw`a\b.txt`), item('plan.md')] : [];
    return schema.parse({ items: [...files, item('a', true), item('b', true)] });
  };
  const files = await listStoredFiles({ callStore }, '/task', 20);
  expect(files.map(({ path }) => path)).toEqual(['/task/plan.md']);
  expect(requests).toBe(1000);
});
