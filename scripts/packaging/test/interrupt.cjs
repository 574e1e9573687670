// Shows what an interruption of a program leaves behind: node --require ./interrupt.cjs PROGRAM, with INTERRUPT_ROOT.
// Before each change to the disk, it copies that folder to INTERRUPT_COPIES, as it would be if the program ended then.
// With INTERRUPT_AS=kill that is what was written so far, half of the current change included. INTERRUPT_AS=power also
// loses what a power cut may lose: data that was not flushed, and the older of two renames that were not flushed.
// INTERRUPT_AS=full copies nothing: from change INTERRUPT_AT on, the disk has no space.
const fs = require('node:fs');
const { dirname, join } = require('node:path');
const { syncBuiltinESMExports } = require('node:module');

// The build values of the program under test, which is not built.
globalThis.BUILD_VALUE_OVERRIDES = process.env.NUVIKWORK_BUILD_VALUES;

const { INTERRUPT_AS: mode, INTERRUPT_ROOT: root, INTERRUPT_COPIES: copies } = process.env;
const firstFailure = Number(process.env.INTERRUPT_AT);
let changes = 0;
const original = { ...fs };
const paths = new Map();
const unflushedFiles = new Set();
let unflushedRenames = [];

// The first copy loads the functions that copying uses, before they are replaced here.
if (copies) original.cpSync(root, join(copies, '0'), { recursive: true });

/** Copies the folder before a change. `doHalf` does half of the change, in the copy. */
function count(doHalf) {
  changes += 1;
  if (!copies) return;
  const copy = join(copies, String(changes));
  const inCopy = (path) => copy + String(path).slice(root.length);
  original.cpSync(root, copy, { recursive: true });
  doHalf?.(inCopy);
  if (mode !== 'power') return;
  for (const path of unflushedFiles)
    if (original.existsSync(inCopy(path))) original.closeSync(original.openSync(inCopy(path), 'w'));
  if (unflushedRenames.length > 1)
    original.renameSync(...unflushedRenames[0].toReversed().map(inCopy));
}

function failIfFull() {
  if (mode === 'full' && changes > firstFailure)
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
}

/** Deletes the first half of a directory's files. */
function removeHalf(path) {
  if (!original.statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  const files = original
    .readdirSync(path, { recursive: true })
    .map((name) => join(path, name))
    .filter((file) => original.statSync(file).isFile());
  for (const file of files.slice(0, Math.ceil(files.length / 2))) original.rmSync(file);
}

fs.openSync = (path, flags, ...rest) => {
  if (flags !== 'r') count();
  const file = original.openSync(path, flags, ...rest);
  paths.set(file, String(path));
  return file;
};
fs.writeSync = (file, bytes, offset) => {
  if (!paths.has(file)) return original.writeSync(file, bytes, offset);
  unflushedFiles.add(paths.get(file));
  const half = bytes.subarray(offset, Math.ceil((offset + bytes.length) / 2));
  count((inCopy) => {
    const copy = original.openSync(inCopy(paths.get(file)), 'a');
    original.writeSync(copy, half);
    original.closeSync(copy);
  });
  failIfFull();
  return original.writeSync(file, bytes, offset);
};
fs.fsyncSync = (file) => {
  count();
  original.fsyncSync(file);
  unflushedFiles.delete(paths.get(file));
  unflushedRenames = unflushedRenames.filter(([, to]) => dirname(to) !== paths.get(file));
};
fs.renameSync = (from, to) => {
  count();
  original.renameSync(from, to);
  unflushedRenames.push([from, to]);
  for (const path of unflushedFiles) {
    if (path !== from && !path.startsWith(`${from}/`)) continue;
    unflushedFiles.delete(path);
    unflushedFiles.add(to + path.slice(from.length));
  }
};
fs.mkdirSync = (...parameters) => {
  count();
  return original.mkdirSync(...parameters);
};
fs.rmSync = (path, options) => {
  count((inCopy) => removeHalf(inCopy(path)));
  original.rmSync(path, options);
};
syncBuiltinESMExports();
