// Finds and restores items in the Windows Recycle Bin: `node recycle-bin.mjs query|restore`, with JSON on standard
// input and output. Each user's folder in "$Recycle.Bin" holds an item as "$R<id>" and its record as "$I<id>".
import { lstatSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { json } from 'node:stream/consumers';

const statOf = (file) => lstatSync(file, { bigint: true, throwIfNoEntry: false });
const recordOf = (item) => path.join(path.dirname(item), `$I${path.basename(item).slice(2)}`);
const isSamePath = (one, other) => one.toLowerCase() === other.toLowerCase();

/** The change time is not compared, because the move into the bin has changed it. */
function hasIdentity(file, { device, inode, objectType }) {
  const stats = statOf(file);
  if (!stats || stats.isDirectory() !== (objectType === 'directory')) return false;
  return String(stats.dev) === device && String(stats.ino) === inode;
}

/** Lists a folder's paths. The folders of other users cannot be read and count as empty. */
function list(folder) {
  try {
    return readdirSync(folder).map((name) => path.join(folder, name));
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'EPERM', 'EACCES'].includes(error.code)) return [];
    throw error;
  }
}

/** Lists the items of the bins above a path. A volume may be mounted in a folder, so each ancestor is tried. */
function listItems(file) {
  const parent = path.dirname(file);
  if (parent === file) return [];
  const items = list(path.join(parent, '$Recycle.Bin')).flatMap(list);
  return [...items.filter((item) => path.basename(item).startsWith('$R')), ...listItems(parent)];
}

/** A record holds its version, the size and the time (8 bytes each), from version 2 a length, and then the path. */
function readOriginalPath(item) {
  if (!statOf(recordOf(item))) return '';
  const record = readFileSync(recordOf(item));
  return record.toString('utf16le', record[0] === 1 ? 24 : 28).split('\0')[0];
}

function query(candidates) {
  const itemsByFolder = new Map();
  return candidates.flatMap(({ originalPath, identity }) => {
    const folder = path.dirname(originalPath);
    if (!itemsByFolder.has(folder)) itemsByFolder.set(folder, listItems(originalPath));
    const recyclePath = itemsByFolder
      .get(folder)
      .find(
        (item) => hasIdentity(item, identity) && isSamePath(readOriginalPath(item), originalPath),
      );
    return recyclePath ? [{ originalPath, recyclePath }] : [];
  });
}

function restore({ entry, target, identity, parentIdentity }) {
  const [found] = query([{ originalPath: entry.originalPath, identity }]);
  if (found?.recyclePath !== entry.recyclePath)
    throw new Error('The item is no longer in the Recycle Bin');
  if (!hasIdentity(path.dirname(target), parentIdentity))
    throw new Error('The target folder was replaced');
  if (statOf(target)) throw new Error('The target already exists');
  renameSync(found.recyclePath, target);
  rmSync(recordOf(found.recyclePath), { force: true });
  return { status: 'restored' };
}

try {
  const operation = new Map(Object.entries({ query, restore })).get(process.argv[2]);
  if (!operation) throw new Error('Usage: recycle-bin.mjs query|restore');
  process.stdout.write(JSON.stringify(operation(await json(process.stdin))));
} catch (error) {
  process.stderr.write(error.message);
  process.exitCode = 1;
}
