import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { formatLogEntry } from './log-entry.ts';

test("a logged error names the places in the source, not in the built application's files", async () => {
  const folder = temporaryDirectory();
  const source = path.join(folder, 'tea.ts');
  writeFileSync(
    source,
    `const kettle: string = 'cold';\n\n\nexport const error = new Error(kettle);\n`,
  );
  const outfile = path.join(folder, 'built.js');
  await build({ entryPoints: [source], outfile, format: 'esm', sourcemap: true, minify: true });
  const stack = `Error: cold\n    at ${pathToFileURL(outfile).href}:1:24\n    at node:internal/main:1:1`;
  const error = Object.assign(new Error('cold'), { stack });
  for (const data of [error, { stack }]) {
    const line = formatLogEntry({
      timestamp: '',
      level: 'error',
      category: 'Tea',
      message: '',
      data,
    });
    expect(line).toMatch(/tea\.ts:4:\d+\\n {4}at node:internal\/main:1:1/);
  }
});
