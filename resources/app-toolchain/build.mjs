import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';

// Makes a package of sources that need no compilation: "src" becomes "dist", and everything else stays where it is.

const { sources, contents, appId, version } = JSON.parse(process.argv[2]);
const notSources = ['node_modules', 'dist', 'build', 'job.json', 'receipt.json'];
for (const name of readdirSync(sources)) {
  if (notSources.includes(name)) continue;
  const target = path.join(contents, name === 'src' ? 'dist' : name);
  cpSync(path.join(sources, name), target, { recursive: true });
}

const manifestFile = path.join(contents, 'manifest.json');
if (!existsSync(manifestFile)) throw new Error('The sources have no manifest.json');
const manifest = JSON.parse(readFileSync(manifestFile, 'utf8'));
// A preview has an id of its own, which the addresses of its pages contain.
const rename = (text) => text.replaceAll(`nkapp.${manifest.id}/`, `nkapp.${appId}/`);
writeFileSync(manifestFile, rename(JSON.stringify({ ...manifest, id: appId, version })));
const catalogFile = path.join(contents, manifest.runtime?.toolCatalog ?? '');
if (catalogFile.endsWith('.json')) {
  writeFileSync(catalogFile, rename(readFileSync(catalogFile, 'utf8')));
}
