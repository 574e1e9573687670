import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { buildPersonalReferenceKitDocument } from '#main/lib/reference-kits/document.ts';
import { ReferenceKitFolderRepository } from '#main/lib/reference-kits/repository.ts';
import { REFERENCE_KIT_DOCUMENT_FILENAME } from '#main/lib/reference-kits/types.ts';
import { median, report } from './figures.ts';

// Measures how long the list of 200 reference kits takes, each with ten pictures and a text of two pages.

const kitCount = 200;
const runs = 30;
const root = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));

const files = Array.from({ length: kitCount }, (_, index) => {
  const resources = Array.from({ length: 10 }, (_picture, picture) => ({
    path: `assets/picture-${picture}.png`,
    file_name: `Picture ${picture}.png`,
    file_size: '250000',
  }));
  const document = buildPersonalReferenceKitDocument(
    {
      name_display: `Kit ${index}`,
      version: '1.0.0',
      description: 'Soft light, no flash. '.repeat(10),
      markdown: 'Show the whole dress from the front. '.repeat(150),
    },
    {
      name: `kit-${index}`,
      publishedAt: new Date(Date.now() - index * 1000).toISOString(),
      resources,
      covers: resources.slice(0, 3).map((picture) => ({ path: picture.path })),
    },
  );
  const folder = path.join(root, `kit-${index}`);
  mkdirSync(folder);
  const file = path.join(folder, REFERENCE_KIT_DOCUMENT_FILENAME);
  writeFileSync(file, document);
  return file;
});

async function measure(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return median(times);
}

try {
  const repository = new ReferenceKitFolderRepository({ root });
  const value = await measure(() => repository.list());
  const readAll = await measure(() => Promise.all(files.map((file) => readFile(file))));
  const baseline = { name: 'reading their documents', value: readAll };
  report({ name: 'List 200 reference kits', value, unit: 'ms', aim: 50, baseline });
} finally {
  rmSync(root, { recursive: true });
}
