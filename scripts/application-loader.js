// The entry of the built application. It runs each of our modules when something of it is first used; see
// `scripts/build-application.ts`.
import { appendFileSync, existsSync, openSync, readFileSync, readSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { Script } from 'node:vm';

const directory = import.meta.dirname;
const requireSystem = createRequire(import.meta.url);
const code = openSync(path.join(directory, 'application.code'));
const modules = JSON.parse(readFileSync(path.join(directory, 'application.json'), 'utf8'));
let end = 0;
const starts = modules.map(([, length]) => (end += length) - length);
const loaded = new Map();
/** Names a file that receives the time and the name of each loaded module, in order. */
const moduleLog = process.env.NUVIKWORK_MODULE_LOG;

/** Returns the exports of one of our modules, given by its number, or of another module, given by its name. */
function load(name) {
  const known = loaded.get(name);
  if (known) return known;
  const module = modules[name];
  if (!module) {
    if (moduleLog) appendFileSync(moduleLog, `${Date.now()} ${name}\n`);
    const exports = loadOther(name);
    loaded.set(name, exports);
    return exports;
  }
  const [file, length] = module;
  if (moduleLog) appendFileSync(moduleLog, `${Date.now()} ${file}\n`);
  const source = Buffer.allocUnsafe(length);
  readSync(code, source, 0, length, starts[name]);
  const script = new Script(source.latin1Slice(), {
    filename: pathToFileURL(path.join(directory, file)).href,
    lineOffset: -1,
  });
  const exports = {};
  // Modules may use each other, so the exports are there before the module runs.
  loaded.set(name, exports);
  try {
    script.runInThisContext()(exports, load, importOther, directory, import.meta.filename);
  } catch (error) {
    loaded.delete(name);
    throw error;
  }
  return exports;
}

function loadOther(name) {
  const bundled = path.join(directory, 'packages', `${name.replaceAll(/[^\w.-]/g, '_')}.cjs`);
  if (!existsSync(bundled)) return requireSystem(name);
  const exports = requireSystem(bundled);
  // Some code uses a package as a whole.
  return exports['*'] ?? exports;
}

function importOther(name) {
  return import(name);
}

/** Returns a function that loads the module at its first call. */
load.lazy = (name) => {
  let exports;
  return () => (exports ??= load(name));
};

/** Returns a parser that builds its schema when it first parses; see `scripts/lazy-schemas.ts`. */
load.parser = (build) => {
  let schema;
  const getSchema = () => (schema ??= build());
  return {
    parse: (value) => getSchema().parse(value),
    parseAsync: (value) => getSchema().parseAsync(value),
  };
};

load('0');
