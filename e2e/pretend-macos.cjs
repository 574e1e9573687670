// Makes a Node process on Linux take its system for macOS.
const Module = require('node:module');
const os = require('node:os');

const real = process.platform;
let shown = 'darwin';
Object.defineProperty(process, 'platform', { get: () => shown, configurable: true });
Object.assign(os, { platform: () => shown, type: () => 'Darwin', release: () => '24.6.0' });

// macOS keeps the desktop private until the user allows it.
const { promises } = require('node:fs');
const { readdir } = promises;
promises.readdir = async (folder, ...rest) => {
  if (String(folder).endsWith('/Desktop'))
    throw Object.assign(new Error(folder), { code: 'EPERM' });
  return readdir(folder, ...rest);
};
Module.syncBuiltinESMExports();

// An ES module that looks for the package with its program.
const resolve = Module._resolveFilename;
Module._resolveFilename = function (request, ...rest) {
  return resolve.call(this, request.replace(/^(@vscode\/ripgrep)-darwin/, `$1-${real}`), ...rest);
};

// Packages with native files choose them by the platform while they load.
const nativePackage = /^@napi-rs\/|^better-sqlite3|^sharp/;
const load = Module._load;
Module._load = function (request, ...rest) {
  if (!nativePackage.test(request)) return load.call(this, request, ...rest);
  const before = shown;
  shown = real;
  try {
    return load.call(this, request, ...rest);
  } finally {
    shown = before;
  }
};
