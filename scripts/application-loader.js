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
/** Where the code of each module ends. */
const ends = JSON.parse(readFileSync(path.join(directory, 'application.json'), 'utf8'));
const loaded = new Map();
/** Names a file that receives the time and the name of each loaded module, in order. */
const moduleLog = process.env.NUVIKWORK_MODULE_LOG;

/** Returns the exports of one of our modules, given by its number, or of another module, given by its name. */
function load(name) {
  const known = loaded.get(name);
  if (known) return known;
  const end = ends[name];
  if (!end) {
    if (moduleLog) appendFileSync(moduleLog, `${Date.now()} ${name}\n`);
    const exports = loadOther(name);
    loaded.set(name, exports);
    return exports;
  }
  const start = ends[name - 1] ?? 0;
  const source = Buffer.allocUnsafe(end - start);
  readSync(code, source, 0, source.length, start);
  const nameEnd = source.indexOf('\n');
  const file = source.latin1Slice(0, nameEnd);
  if (moduleLog) appendFileSync(moduleLog, `${Date.now()} ${file}\n`);
  const script = new Script(source.latin1Slice(nameEnd + 1), {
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

const getters = new Map();

/** Returns the function that loads the module at its first call. All modules that import it share the function. */
load.lazy = (name) => {
  const known = getters.get(name);
  if (known) return known;
  let exports;
  const getExports = () => (exports ??= load(name));
  getters.set(name, getExports);
  return getExports;
};

/** Adds the members to the exports. Functions are there at once, and others have a getter, because they may change. */
load.exports = (exports, members) => {
  Object.defineProperties(exports, Object.getOwnPropertyDescriptors(members));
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
