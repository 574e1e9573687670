// Ends the process at its n-th change to the disk: node --require ./interrupt.cjs PROGRAM, with INTERRUPT_AT=n.
// INTERRUPT_AS=kill leaves what was written so far, half of the current change included. INTERRUPT_AS=power also loses
// what a power cut may lose: data that was not flushed, and the older of two renames that were not flushed.
// INTERRUPT_AS=full does not end the process: from there on, the disk has no space.
const fs = require('node:fs');
const { dirname, join } = require('node:path');
const { syncBuiltinESMExports } = require('node:module');

// The build values of the program under test, which is not built.
globalThis.BUILD_VALUE_OVERRIDES = process.env.NUVIKWORK_BUILD_VALUES;

let left = Number(process.env.INTERRUPT_AT);
const mode = process.env.INTERRUPT_AS;
const original = { ...fs };
const paths = new Map();
const unflushedFiles = new Set();
let unflushedRenames = [];

function count(doHalf) {
  left -= 1;
  if (mode === 'full' || left !== 0) return;
  doHalf?.();
  if (mode === 'power') {
    for (const path of unflushedFiles)
      if (original.existsSync(path)) original.truncateSync(path, 0);
    if (unflushedRenames.length > 1) original.renameSync(...unflushedRenames[0].toReversed());
  }
  process.kill(process.pid, 'SIGKILL');
  for (;;); // until the signal arrives
}

function failIfFull() {
  if (mode === 'full' && left < 0)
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
  count(() => original.writeSync(file, bytes, offset, Math.floor((bytes.length - offset) / 2)));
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
  count(() => removeHalf(path));
  original.rmSync(path, options);
};
syncBuiltinESMExports();
